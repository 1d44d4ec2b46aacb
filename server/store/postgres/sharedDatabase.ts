/** Where several gateways keep what belongs to all of them, and hear of each other. */
import type { Chores } from '../../chores';
import { createPostgresFiles } from './postgresFiles';
import { joinSiblings } from './postgresSiblings';
import { openPostgres } from './postgresStore';

type Deps = { url: string; chores: Chores; now(): number; report(event: string, error: unknown): void };

export async function joinSharedDatabase({ url, chores, now, report }: Deps) {
  const store = await openPostgres({ url, report });
  const siblings = await joinSiblings({ url, query: store.query, chores, report });
  return {
    store,
    siblings,
    files: createPostgresFiles({ store, chores, now }),
    clockAheadMs: await store.clockAheadMs(),
    async leave() {
      await siblings.leave();
      await store.close();
    },
  };
}
