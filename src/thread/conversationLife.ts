/** Messages go when their time has come, and so does what hangs on them. */
import type { App } from '../foundation/app';
import type { Life } from '../foundation/features';
import { clearUpGone } from './clearUpGone';
import { followBegun } from './followBegun';
import { sweepExpired } from './sweepExpired';

export const conversationLife = (app: App): Life => ({
  // Whatever takes messages away comes after what clears up behind them.
  start: () => [clearUpGone(app), followBegun(app), sweepExpired(app)],
});
