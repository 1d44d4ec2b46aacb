/*
 * Builds five helpers for one app and gathers them in a single object. All but `offlineCatchUp`
 * are given the same app object to work on.
 */
import type { App } from '../../foundation/app';
import { createOfflineCatchUp } from '../session/offlineCatchUp';
import { createIncoming } from './incoming';
import { createMayInterrupt } from './mayInterrupt';
import { createThreads } from './threads';
import { createUnfinished } from './unfinished';

export const createGuidance = (app: App) => ({
  threads: createThreads(app),
  incoming: createIncoming(app),
  mayInterrupt: createMayInterrupt(app),
  unfinished: createUnfinished(app),
  offlineCatchUp: createOfflineCatchUp(),
});
