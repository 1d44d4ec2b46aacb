import type { Rows } from './rows';

/** The question for fingerprint or face. */
export const wallet = {
  bioPrompt: ['请验证指纹或面容以继续', 'Please verify biometrics to proceed'],
} satisfies Rows;
