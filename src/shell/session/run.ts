import type { Identity } from '../../foundation/records';
import type { Lives } from './lives';

/** What the steps of a start-up need to know of this run. */
export type Run = {
  signal: AbortSignal;
  identity: Identity;
  lives: Lives;
};
