/** One session in the life of all features: each moment comes to them in the order of the list, and is undone in reverse. */
import type { Life } from '../../foundation/features';
import type { Did } from '../../foundation/records';

type Moment = 'start' | 'lead' | 'login';

export type Lives = ReturnType<typeof createLives>;

export function createLives(lives: readonly Life[]) {
  const undo: Record<Moment, (() => void)[]> = { start: [], lead: [], login: [] };
  let leads = false;
  let hasEnded = false;

  /** One that fails must not keep the others running: what they write would come back after the account has left. */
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
      // Any of them may have ended the session.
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

    /** Resolves once others know that the user leaves. */
    leave: (): Promise<unknown> => Promise.all(lives.map((life) => life.leave?.())),

    end(): void {
      hasEnded = true;
      for (const moment of ['login', 'lead', 'start'] as const) end(moment);
    },
  };
}
