import type { Rows } from './rows';

/** The cover that hides the app when it is not in front. */
export const app = {
  privacyShieldActive: ['端到端加密会话', 'End-to-End Encrypted Session'],
} satisfies Rows;
