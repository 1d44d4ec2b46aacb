import type { Identity } from '../../foundation/records';
import type { Lives } from './lives';

/** What all steps of one session's start have in common. */
export type Run = {
  signal: AbortSignal;
  identity: Identity;
  lives: Lives;
};
