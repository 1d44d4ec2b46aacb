import type { Rows } from '../rows';

/** The entry of the diagnostics. */
export const diag = {
  title: ['网络与通道状态', 'Network and channel status'],
} satisfies Rows;
