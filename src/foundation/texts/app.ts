import type { Rows } from './rows';

/** Text on the cover that hides the app's content while another app is in front. */
export const app = {
  privacyShieldActive: ['端到端加密会话', 'End-to-End Encrypted Session'],
} satisfies Rows;
