import type { Rows } from './rows';

/** Text with which the system asks for a fingerprint or face. */
export const wallet = {
  bioPrompt: ['请验证指纹或面容以继续', 'Please verify biometrics to proceed'],
} satisfies Rows;
