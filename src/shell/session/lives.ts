/** Runs the steps of all features while an account is open: in the order of their list, and undone in reverse order. */
import type { Life } from '../../foundation/features';
import type { Did } from '../../foundation/records';

type Moment = 'start' | 'lead' | 'login';

export type Lives = ReturnType<typeof createLives>;

export function createLives(lives: readonly Life[]) {
  const undo: Record<Moment, (() => void)[]> = { start: [], lead: [], login: [] };
  let leads = false;
  let hasEnded = false;

  /**
   * If one feature fails to undo its step, the others must still undo theirs. Otherwise a feature could store data again after the user has
   * signed out.
   */
  function end(moment: Moment) {
    for (const step of undo[moment].splice(0).reverse())
      try {
        step();
      } catch (error) {
        console.error('[Features] not undone', { moment }, error);
      }
  }

  function begin(moment: Moment) {
    end(moment);
    for (const life of lives) {
      // If a feature's step has closed the account, run no further steps.
      if (hasEnded) break;
      undo[moment].push(...(life[moment]?.() ?? []));
    }
    if (hasEnded) end(moment);
  }

  return {
    load: (me: Did): Promise<unknown> => Promise.all(lives.map((life) => life.load?.(me))),
    start: (): void => begin('start'),
    login: (): void => begin('login'),

    lead(isLeader: boolean): void {
      if (isLeader === leads) return;
      leads = isLeader;
      if (leads) begin('lead');
      else for (const moment of ['login', 'lead'] as const) end(moment);
    },

    /**
     * Called before the session ends, for example when the user signs out. Lets each feature tell other people, for example that the user
     * leaves a call. Resolves once they have been told.
     */
    leave: (): Promise<unknown> => Promise.all(lives.map((life) => life.leave?.())),

    end(): void {
      hasEnded = true;
      for (const moment of ['login', 'lead', 'start'] as const) end(moment);
    },
  };
}
