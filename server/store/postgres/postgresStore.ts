/**
 * The PostgreSQL database of several gateways. When it has answered, the data is on disk. While it cannot be reached, everybody waits:
 * nothing is refused or confirmed, and apps send again.
 */
import pg from 'pg';
import { createQueues } from '../../../src/foundation/queues';
import { createLanes } from '../../lanes';
import { plain, type Query, type Store } from '../store';
import { schema } from './schema';

export type Postgres = Store & {
  /** Runs several statements in one transaction. After a deadlock or a lost connection, `work` runs again from its beginning. */
  transaction<T>(work: (query: Query) => Promise<T>): Promise<T>;
  /** The same functions for callers that try something smaller when a statement took too long: it is not tried again. */
  inTime: { query: Query; transaction: Postgres['transaction'] };
  /** How far the clock of the database is ahead of this machine's. Gateways use it, so that their dates agree. */
  clockAheadMs(machineNow: () => number): Promise<number>;
  close(): Promise<void>;
};

type Deps = { url: string; report(event: string, error: unknown): void };

const MOST_CONNECTIONS = 8;
const PAUSE_MS = 250;
/** If any query was answered this recently, a failed one is simply tried again. Otherwise it waits until the database is back. */
const LATELY_MS = 1_000;
/** There is a query every second, so a longer time without an answer means that the database was away. */
const LONG_MS = 5_000;
/** A query that still has no answer fails after this time. A restart of the database is faster, also on a slow machine. */
const PATIENCE_MS = 60_000;
const SILENCE_MS = 20_000;
/** New tables may be filled from everything that is stored, and other gateways that start have to wait for that. */
const REBUILDING_MS = 3_600_000;
/** A transaction without a new statement for this long is ended, because its locks may hold up everybody. It then begins again. */
const HESITATION_MS = 3_000;
/** When the gateway ends, running queries get this time to finish. */
const FAREWELL_MS = 3_000;
const DEADLOCK = '40P01';
const CANCELED = '57014';
const BIGINT = 20;
const NUMERIC = 1700;

const types = {
  getTypeParser: ((type: number, format: 'text') =>
    type === BIGINT || type === NUMERIC
      ? Number
      : pg.types.getTypeParser(type, format)) as typeof pg.types.getTypeParser,
};

/** Whether the database could not be reached, and not the query was wrong. */
export function isAway(error: unknown): boolean {
  const { code = '', message = '' } = error as { code?: string; message?: string };
  // These codes mean: it is starting or shutting down; it is read-only, as after a failover; its disk is full or no connection is free; the
  // connection is broken; a name server did not answer (EAI_AGAIN). Errors of Node itself begin with "ERR_" and do not count.
  return (
    /^(57P0|53|25|08|(E|EAI_)[A-Z]+$)/.test(code) ||
    /^(Connection terminated|timeout exceeded|Query read timeout|Client (has encountered|was closed))/.test(message)
  );
}

/** Whether a statement took too long: the database may be busy, or the statement is too much for it. */
export const tookTooLong = (error: unknown): boolean =>
  (error as { code?: string }).code === CANCELED || /^Query read timeout/.test((error as Error).message);

/** A newer gateway has added a column to a table, so statements have to be prepared again. */
const isOutdated = (error: unknown): boolean => (error as { routine?: string }).routine === 'RevalidateCachedQuery';

/** Translates the SQL that `Store` takes into that of PostgreSQL. */
export function translate(sql: string): string {
  let n = 0;
  return sql
    .replace(/json_each\(\?\)/g, 'json_array_elements_text(?::json) AS each(value)')
    .replace(/\?/g, () => `$${++n}`);
}

/**
 * Makes PostgreSQL use indexes, because all frequent queries look up rows by a key. By itself it would sometimes read a whole table, since
 * it knows neither how long our lists are nor how quickly envelopes come and go.
 */
const PLANS = [
  'plan_cache_mode=force_generic_plan',
  'enable_seqscan=off',
  'enable_hashjoin=off',
  'enable_mergejoin=off',
  // Tables in a CROSS JOIN are read in the written order, as in SQLite.
  'join_collapse_limit=1',
  'max_parallel_workers_per_gather=0',
  'jit=off',
];
/**
 * The gateway or the database may lose its power or network without notice. Then the other side must not wait for it, nor keep its locks.
 * The database gives up first, because a statement that is still running would block the next attempt.
 */
const ENDS = [
  `statement_timeout=${SILENCE_MS - 2_000}`,
  `idle_in_transaction_session_timeout=${HESITATION_MS}`,
  'tcp_keepalives_idle=5',
  'tcp_keepalives_interval=3',
  'tcp_keepalives_count=3',
];

/** SQL to add after the tables of a statement, so that it does not wait for the disk. Only for changes that may be lost in a crash. */
export const LAZILY = "(SELECT set_config('synchronous_commit', 'off', true)) AS lazily";

function openPool(url: string): pg.Pool {
  const pool = new pg.Pool({
    connectionString: url,
    max: MOST_CONNECTIONS,
    types,
    connectionTimeoutMillis: 5_000,
    idleTimeoutMillis: 300_000,
    query_timeout: SILENCE_MS,
    options: [...PLANS, ...ENDS].map((setting) => `-c ${setting}`).join(' '),
  });
  // A connection may break at any time, and without a listener the error would end the process. The pool replaces unused connections, and
  // queries on a broken one fail by themselves.
  pool.on('error', () => {});
  pool.on('connect', (client) => void client.on('error', () => {}));
  return pool;
}

export async function openPostgres({ url, report }: Deps): Promise<Postgres> {
  const pool = openPool(url);
  const statements = new Map<string, { name: string; text: string }>();
  let prepared = 0;
  let isClosed = false;

  let running = 0;

  async function patiently<T>(run: () => Promise<T>, isInTime = false): Promise<T> {
    running++;
    try {
      return await tryOn(run, isInTime);
    } finally {
      running--;
    }
  }

  let answeredAt = performance.now();
  let returnedAt = Number.NEGATIVE_INFINITY;
  let back: Promise<void> | undefined;
  /**
   * Waits until the database can be reached again. Only one caller tries it for all, because thousands may be waiting, and each attempt
   * would also ask the name server.
   */
  async function findBack() {
    let isBack = false;
    while (!isBack && !isClosed) {
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
      isBack = await pool.connect().then(
        (client) => {
          client.release();
          return true;
        },
        (error) => !isAway(error),
      );
    }
    back = undefined;
  }

  async function whenBack(patienceMs: number) {
    back ??= findBack();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, patienceMs);
    });
    await Promise.race([back, late]);
    clearTimeout(timer);
  }

  async function tryOn<T>(run: () => Promise<T>, isInTime: boolean): Promise<T> {
    const startedAt = performance.now();
    const leftMs = () => startedAt + PATIENCE_MS - performance.now();
    for (;;) {
      // After the gateway has ended, queries never resolve, so that no code goes on.
      if (isClosed) return new Promise(() => {});
      try {
        const answer = await run();
        const at = performance.now();
        if (at - answeredAt > LONG_MS) returnedAt = at;
        answeredAt = at;
        return answer;
      } catch (error) {
        if (isClosed) continue;
        if (leftMs() < 0) throw error;
        if ((error as { code?: string }).code === DEADLOCK) continue;
        if (isOutdated(error)) {
          statements.clear();
          continue;
        }
        if (tookTooLong(error) ? isInTime : !isAway(error)) throw error;
        report('the database cannot be reached', error);
        if (performance.now() - answeredAt < LATELY_MS) await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
        else await whenBack(leftMs());
        if (leftMs() < 0) throw error;
      }
    }
  }

  const queryOn =
    (client: Pick<pg.Pool, 'query'>, silenceMs = SILENCE_MS): Query =>
    async (sql, ...values) => {
      let statement = statements.get(sql);
      if (!statement) {
        statement = { name: `s${prepared++}`, text: translate(sql) };
        statements.set(sql, statement);
      }
      return (
        await client.query({ ...statement, values: values.map(plain), query_timeout: silenceMs } as pg.QueryConfig)
      ).rows;
    };
  const queryPool = queryOn(pool);

  const lanes = createLanes<() => void>();
  let connected = 0;
  /** Different kinds of queries take turns, so that a flood of one kind does not delay the others. */
  async function inLane<T>(kind: string, work: () => Promise<T>): Promise<T> {
    const askedAt = performance.now();
    if (connected < MOST_CONNECTIONS) connected++;
    else await new Promise<void>((resolve) => lanes.add(kind, resolve));
    try {
      // While the database does not answer, clients reconnect and ask again, so queries that are too old are dropped.
      if (performance.now() - askedAt > PATIENCE_MS) throw new Error('timeout exceeded before the database had time');
      return await work();
    } finally {
      const next = lanes.take();
      if (next) next();
      else connected--;
    }
  }
  const queryInLane: Query = (sql, ...values) => inLane(sql, () => queryPool(sql, ...values)) as never;

  const inTransaction = <T>(kind: string, work: (query: Query) => Promise<T>, silenceMs?: number): Promise<T> =>
    inLane(kind, () => transact(work, silenceMs));

  async function transact<T>(work: (query: Query) => Promise<T>, silenceMs?: number): Promise<T> {
    const client = await pool.connect();
    let problem: unknown;
    try {
      await client.query('BEGIN');
      if (silenceMs) await client.query(`SET LOCAL statement_timeout = ${silenceMs}`);
      const result = await work(queryOn(client, silenceMs));
      await client.query('COMMIT');
      return result;
    } catch (error) {
      problem = error;
      if (!isAway(error)) await client.query('ROLLBACK').catch(() => {});
      throw error;
    } finally {
      client.release(problem !== undefined && isAway(problem));
    }
  }

  const inTurnOf = createQueues();
  /** Callers in this process wait for each other here, because in the database each of them would occupy a connection. */
  function alone<T>(
    names: string | readonly string[],
    work: (query: Query) => Promise<T>,
    silenceMs?: number,
  ): Promise<T> {
    const things = [names].flat();
    const run = () =>
      patiently(() =>
        inTransaction(
          things[0]!.split(' ')[0]!,
          async (query) => {
            for (const thing of things) await query('SELECT pg_advisory_xact_lock(hashtextextended(?, 0))', thing);
            return work(query);
          },
          silenceMs,
        ),
      );
    return things.reduceRight((next, thing) => () => inTurnOf(thing, next), run)();
  }

  await alone(
    'schema',
    async (query) => {
      await query('CREATE TABLE IF NOT EXISTS version (steps BIGINT NOT NULL)');
      const [known] = await query<{ steps: number }>('SELECT steps FROM version');
      if (!known) await query('INSERT INTO version VALUES (0)');
      const steps = known?.steps ?? 0;
      // The database may have been updated by a newer gateway. This one can still use it, because updates only add something.
      for (const step of schema.slice(steps)) for (const sql of step.split(/;\s*\n/)) if (sql.trim()) await query(sql);
      await query('UPDATE version SET steps = ?', Math.max(steps, schema.length));
    },
    REBUILDING_MS,
  ).catch(async (error) => {
    await pool.end();
    throw new Error(`The database of HALVEX_DATABASE cannot be used: ${error.message || error.code}`);
  });

  return {
    query: (sql, ...values) => patiently(() => queryInLane(sql, ...values)) as never,
    alone: (names, work) => alone(names, work),
    transaction: (work) => patiently(() => inTransaction('', work)),
    inTime: {
      query: (sql, ...values) => patiently(() => queryInLane(sql, ...values), true) as never,
      transaction: (work) => patiently(() => inTransaction('', work), true),
    },
    committed: async () => {},
    returnedAt: () => returnedAt,
    async clockAheadMs(machineNow) {
      const [askedAt, row, answeredAt] = await patiently(() =>
        inLane('clock', async () => {
          const before = machineNow();
          const [found] = await queryPool<{ ms: number }>(
            'SELECT CAST(extract(epoch FROM clock_timestamp()) * 1000 AS BIGINT) AS ms',
          );
          return [before, found, machineNow()] as const;
        }),
      );
      // The database read its clock at some moment between these two, so only a time outside of them is a difference.
      return Math.min(0, row!.ms - askedAt) + Math.max(0, row!.ms - answeredAt);
    },
    async close() {
      if (isClosed) return;
      const until = performance.now() + FAREWELL_MS;
      const pause = () => new Promise((resolve) => setTimeout(resolve, 5));
      while (running && performance.now() < until) await pause();
      isClosed = true;
      let isEnded = false;
      pool.end().finally(() => {
        isEnded = true;
      });
      while (!isEnded && performance.now() < until) await pause();
    },
  };
}
