/**
 * The PostgreSQL database of several gateways. When it has answered, the data is on disk. While it cannot be reached, everybody waits:
 * nothing is refused or confirmed, and apps send again.
 */
import pg from 'pg';
import { createQueues } from '../../../src/foundation/queues';
import { createFairQueue } from '../../fairQueue';
import { type Query, type Store, withoutNul } from '../store';
import { schema } from './schema';

export type Postgres = Store & {
  /** Runs several statements in one transaction. After a deadlock or a lost connection, `work` runs again from its beginning. */
  transaction<T>(work: (query: Query) => Promise<T>): Promise<T>;
  /** Like `query` and `transaction`, but a statement that took too long is not tried again, because the caller tries something smaller. */
  withoutSlowRetries: { query: Query; transaction: Postgres['transaction'] };
  /**
   * By how many milliseconds the clock of the database is ahead of this machine's. Gateways use the clock of the database, so that their
   * dates agree.
   */
  clockAheadMs(machineNow: () => number): Promise<number>;
  close(): Promise<void>;
};

type Deps = { url: string; report(event: string, error: unknown): void };

const MAX_DATABASE_CONNECTIONS = 8;
const DATABASE_RETRY_DELAY_MS = 250;
/**
 * If the database has answered any query within this time, a failed query is simply tried again. Otherwise it waits until the database is
 * back.
 */
const RECENT_DATABASE_ANSWER_MS = 1_000;
/** There is a query every second, so a longer time without an answer means that the database was unavailable. */
const MIN_DATABASE_OUTAGE_MS = 5_000;
/** A query that still has no answer fails after this time. A restart of the database is faster, also on a slow machine. */
const QUERY_TIMEOUT_MS = 60_000;
const DATABASE_ANSWER_TIMEOUT_MS = 20_000;
/**
 * Updating the tables may take an hour, because new tables may be filled from all stored data. Other gateways that start meanwhile have to
 * wait for it.
 */
const SCHEMA_UPDATE_TIMEOUT_MS = 3_600_000;
/** A transaction that sends no new statement for this long is cancelled, because its locks may hold up everybody. It then begins again. */
const IDLE_TRANSACTION_TIMEOUT_MS = 3_000;
/** When the gateway ends, running queries get this time to finish. */
const DATABASE_CLOSE_TIMEOUT_MS = 3_000;
const DEADLOCK_DETECTED = '40P01';
const QUERY_CANCELED = '57014';
const BIGINT_TYPE = 20;
const NUMERIC_TYPE = 1700;

const types = {
  getTypeParser: ((type: number, format: 'text') =>
    type === BIGINT_TYPE || type === NUMERIC_TYPE
      ? Number
      : pg.types.getTypeParser(type, format)) as typeof pg.types.getTypeParser,
};

/** Whether an error means that the database could not be reached, and not that the query was wrong. */
export function isAway(error: unknown): boolean {
  const { code = '', message = '' } = error as { code?: string; message?: string };
  // These codes mean: the database is starting or shutting down; it is read-only, as after a failover; its disk is full or no connection is
  // free; the connection is broken; a name server did not answer (EAI_AGAIN). Errors of Node itself begin with "ERR_" and do not count.
  return (
    /^(57P0|53|25|08|(E|EAI_)[A-Z]+$)/.test(code) ||
    /^(Connection terminated|timeout exceeded|Query read timeout|Client (has encountered|was closed))/.test(message)
  );
}

/** Whether a statement took too long: the database may be busy, or the statement is too much for it. */
export const tookTooLong = (error: unknown): boolean =>
  (error as { code?: string }).code === QUERY_CANCELED || /^Query read timeout/.test((error as Error).message);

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
const POSTGRES_PLANNER_SETTINGS = [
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
const POSTGRES_TIMEOUT_SETTINGS = [
  `statement_timeout=${DATABASE_ANSWER_TIMEOUT_MS - 2_000}`,
  `idle_in_transaction_session_timeout=${IDLE_TRANSACTION_TIMEOUT_MS}`,
  'tcp_keepalives_idle=5',
  'tcp_keepalives_interval=3',
  'tcp_keepalives_count=3',
];

/** SQL to add after the tables of a statement, so that it does not wait for the disk. Only for changes that may be lost in a crash. */
export const WITHOUT_DISK_WAIT_SQL = "(SELECT set_config('synchronous_commit', 'off', true)) AS lazily";

function openPool(url: string): pg.Pool {
  const pool = new pg.Pool({
    connectionString: url,
    max: MAX_DATABASE_CONNECTIONS,
    types,
    connectionTimeoutMillis: 5_000,
    idleTimeoutMillis: 300_000,
    query_timeout: DATABASE_ANSWER_TIMEOUT_MS,
    options: [...POSTGRES_PLANNER_SETTINGS, ...POSTGRES_TIMEOUT_SETTINGS].map((setting) => `-c ${setting}`).join(' '),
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

  async function withRetries<T>(run: () => Promise<T>, failsWhenSlow = false): Promise<T> {
    running++;
    try {
      return await retry(run, failsWhenSlow);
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
  async function reconnect() {
    let isBack = false;
    while (!isBack && !isClosed) {
      await new Promise((resolve) => setTimeout(resolve, DATABASE_RETRY_DELAY_MS));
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

  async function whenBack(timeoutMs: number) {
    back ??= reconnect();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, timeoutMs);
    });
    await Promise.race([back, late]);
    clearTimeout(timer);
  }

  async function retry<T>(run: () => Promise<T>, failsWhenSlow: boolean): Promise<T> {
    const startedAt = performance.now();
    const leftMs = () => startedAt + QUERY_TIMEOUT_MS - performance.now();
    for (;;) {
      // After the gateway has ended, queries never resolve, so that no code goes on.
      if (isClosed) return new Promise(() => {});
      try {
        const answer = await run();
        const at = performance.now();
        if (at - answeredAt > MIN_DATABASE_OUTAGE_MS) returnedAt = at;
        answeredAt = at;
        return answer;
      } catch (error) {
        if (isClosed) continue;
        if (leftMs() < 0) throw error;
        if ((error as { code?: string }).code === DEADLOCK_DETECTED) continue;
        if (isOutdated(error)) {
          statements.clear();
          continue;
        }
        if (tookTooLong(error) ? failsWhenSlow : !isAway(error)) throw error;
        report('the database cannot be reached', error);
        if (performance.now() - answeredAt < RECENT_DATABASE_ANSWER_MS)
          await new Promise((resolve) => setTimeout(resolve, DATABASE_RETRY_DELAY_MS));
        else await whenBack(leftMs());
        if (leftMs() < 0) throw error;
      }
    }
  }

  const queryOn =
    (client: Pick<pg.Pool, 'query'>, answerTimeoutMs = DATABASE_ANSWER_TIMEOUT_MS): Query =>
    async (sql, ...values) => {
      let statement = statements.get(sql);
      if (!statement) {
        statement = { name: `s${prepared++}`, text: translate(sql) };
        statements.set(sql, statement);
      }
      return (
        await client.query({
          ...statement,
          values: values.map(withoutNul),
          query_timeout: answerTimeoutMs,
        } as pg.QueryConfig)
      ).rows;
    };
  const queryPool = queryOn(pool);

  const lanes = createFairQueue<() => void>();
  let connected = 0;
  /** Different kinds of queries take turns, so that a flood of one kind does not delay the others. */
  async function inLane<T>(kind: string, work: () => Promise<T>): Promise<T> {
    const askedAt = performance.now();
    if (connected < MAX_DATABASE_CONNECTIONS) connected++;
    else await new Promise<void>((resolve) => lanes.add(kind, resolve));
    try {
      // While the database does not answer, clients reconnect and ask again, so queries that are too old are discarded.
      if (performance.now() - askedAt > QUERY_TIMEOUT_MS)
        throw new Error('timeout exceeded before the database had time');
      return await work();
    } finally {
      const next = lanes.take();
      if (next) next();
      else connected--;
    }
  }
  const queryInLane: Query = (sql, ...values) => inLane(sql, () => queryPool(sql, ...values)) as never;

  const inTransaction = <T>(kind: string, work: (query: Query) => Promise<T>, answerTimeoutMs?: number): Promise<T> =>
    inLane(kind, () => transact(work, answerTimeoutMs));

  async function transact<T>(work: (query: Query) => Promise<T>, answerTimeoutMs?: number): Promise<T> {
    const client = await pool.connect();
    let problem: unknown;
    try {
      await client.query('BEGIN');
      if (answerTimeoutMs) await client.query(`SET LOCAL statement_timeout = ${answerTimeoutMs}`);
      const result = await work(queryOn(client, answerTimeoutMs));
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
    answerTimeoutMs?: number,
  ): Promise<T> {
    const things = [names].flat();
    const run = () =>
      withRetries(() =>
        inTransaction(
          things[0]!.split(' ')[0]!,
          async (query) => {
            for (const thing of things) await query('SELECT pg_advisory_xact_lock(hashtextextended(?, 0))', thing);
            return work(query);
          },
          answerTimeoutMs,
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
    SCHEMA_UPDATE_TIMEOUT_MS,
  ).catch(async (error) => {
    await pool.end();
    throw new Error(`The database of HALVEX_DATABASE cannot be used: ${error.message || error.code}`);
  });

  return {
    query: (sql, ...values) => withRetries(() => queryInLane(sql, ...values)) as never,
    alone: (names, work) => alone(names, work),
    transaction: (work) => withRetries(() => inTransaction('', work)),
    withoutSlowRetries: {
      query: (sql, ...values) => withRetries(() => queryInLane(sql, ...values), true) as never,
      transaction: (work) => withRetries(() => inTransaction('', work), true),
    },
    committed: async () => {},
    returnedAt: () => returnedAt,
    async clockAheadMs(machineNow) {
      const [askedAt, row, answeredAt] = await withRetries(() =>
        inLane('clock', async () => {
          const before = machineNow();
          const [found] = await queryPool<{ ms: number }>(
            'SELECT CAST(extract(epoch FROM clock_timestamp()) * 1000 AS BIGINT) AS ms',
          );
          return [before, found, machineNow()] as const;
        }),
      );
      // The database read its clock between these two times of this machine. So the clocks are only known to differ if its answer is not
      // between them.
      return Math.min(0, row!.ms - askedAt) + Math.max(0, row!.ms - answeredAt);
    },
    async close() {
      if (isClosed) return;
      const until = performance.now() + DATABASE_CLOSE_TIMEOUT_MS;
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
