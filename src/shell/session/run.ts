import type { Identity } from '../../foundation/records';
import type { Lives } from './lives';

/** What all steps of starting a session need: the account, the `AbortSignal` that stops them, and the features' own steps (`lives`). */
export type Run = {
  signal: AbortSignal;
  identity: Identity;
  lives: Lives;
};
