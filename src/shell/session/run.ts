import type { Identity } from '../../foundation/records';
import type { Lives } from './lives';

/** What each step of a session's start needs. */
export type Run = {
  signal: AbortSignal;
  identity: Identity;
  lives: Lives;
};
