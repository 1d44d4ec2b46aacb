/**
 * The PostgreSQL database that several gateways share. An answer means that the data is on the disk. While the database cannot be reached,
 * queries wait: nothing is refused or confirmed, and apps send their data again.
 */
import pg from 'pg';
import { createQueues } from '../../../src/foundation/queues';
import { createFairQueue } from '../../fairQueue';
import { type Query, type Store, withoutNul } from '../store';
import { schema } from './schema';

export type Postgres = Store & {
  /**
   * Runs several statements in one transaction. If it fails because of a deadlock or a lost connection, `work` runs again from its
   * beginning.
   */
  transaction<T>(work: (query: Query) => Promise<T>): Promise<T>;
  /**
   * `query` and `transaction` for large statements: if one takes too long, it fails and is not run again. The caller can then try a smaller
   * one.
   */
  withoutSlowRetries: { query: Query; transaction: Postgres['transaction'] };
  /**
   * Returns by how many milliseconds the clock of the database is ahead of this machine's. Gateways use the clock of the database, so that
   * their dates agree.
   */
  clockAheadMs(machineNow: () => number): Promise<number>;
  close(): Promise<void>;
};

type Deps = { url: string; report(event: string, error: unknown): void };

const MAX_POSTGRES_QUERY_CONNECTIONS_PER_GATEWAY = 8;
const POSTGRES_RETRY_INTERVAL_MS = 250;
/**
 * If a query fails although the database has answered another one within this time, it is tried again after a short pause. Otherwise the
 * database counts as unavailable, and the query waits until it can be reached.
 */
const RETRY_QUERY_SOON_IF_POSTGRES_ANSWERED_WITHIN_MS = 1_000;
/** The gateway makes at least one query each second. So if there was no answer for this long, the database was unavailable. */
const DELAY_PUSHES_AFTER_POSTGRES_SILENCE_ABOVE_MS = 5_000;
/** How long a query is tried again before it fails. A restart of the database takes less time, even on a slow machine. */
const POSTGRES_QUERY_TIMEOUT_INCLUDING_RETRIES_MS = 60_000;
const POSTGRES_QUERY_TIMEOUT_PER_ATTEMPT_MS = 20_000;
/**
 * How long updating the tables may take when a gateway starts. A new table may have to be filled from all stored data. Other gateways that
 * start meanwhile wait for it.
 */
const POSTGRES_SCHEMA_UPDATE_TIMEOUT_MS = 3_600_000;
/**
 * If a transaction sends no statement for this long, the database cancels it, because others may be waiting for its locks. The gateway then
 * runs it again.
 */
const IDLE_POSTGRES_TRANSACTION_TIMEOUT_MS = 3_000;
/** How long the gateway waits for running queries when it stops. */
const FINISH_POSTGRES_QUERIES_AT_SHUTDOWN_TIMEOUT_MS = 3_000;
const POSTGRES_DEADLOCK_ERROR_CODE = '40P01';
const POSTGRES_QUERY_CANCELED_ERROR_CODE = '57014';
const POSTGRES_BIGINT_TYPE_ID = 20;
const POSTGRES_NUMERIC_TYPE_ID = 1700;

const types = {
  getTypeParser: ((type: number, format: 'text') =>
    type === POSTGRES_BIGINT_TYPE_ID || type === POSTGRES_NUMERIC_TYPE_ID
      ? Number
      : pg.types.getTypeParser(type, format)) as typeof pg.types.getTypeParser,
};

/** Whether an error means that the database is unavailable. Otherwise the query itself was wrong, and trying it again would not help. */
export function isAway(error: unknown): boolean {
  const { code = '', message = '' } = error as { code?: string; message?: string };
  // These codes mean: the database is starting or shutting down (57P0); its disk is full, or it has no free connection (53); it is
  // read-only, as after a failover (25); the connection is broken (08, or a code of the system such as ECONNRESET); a name server did not
  // answer (EAI_AGAIN). Errors of Node's own code begin with "ERR_" and do not count.
  return (
    /^(57P0|53|25|08|(E|EAI_)[A-Z]+$)/.test(code) ||
    /^(Connection terminated|timeout exceeded|Query read timeout|Client (has encountered|was closed))/.test(message)
  );
}

/** Whether a statement was cancelled because it took too long. Either the database is busy, or this statement is too large. */
export const tookTooLong = (error: unknown): boolean =>
  (error as { code?: string }).code === POSTGRES_QUERY_CANCELED_ERROR_CODE ||
  /^Query read timeout/.test((error as Error).message);

/**
 * Whether a prepared statement no longer fits its table, because a newer gateway has added a column. Then all statements have to be
 * prepared again.
 */
const isOutdated = (error: unknown): boolean => (error as { routine?: string }).routine === 'RevalidateCachedQuery';

/** Translates SQL in the common form that `Store` describes into SQL for PostgreSQL. */
export function translate(sql: string): string {
  let n = 0;
  return sql
    .replace(/json_each\(\?\)/g, 'json_array_elements_text(?::json) AS each(value)')
    .replace(/\?/g, () => `$${++n}`);
}

/**
 * Settings that make PostgreSQL use indexes. All frequent queries look up rows by a key. PostgreSQL knows neither how long our lists are
 * nor how quickly envelopes come and go, so it would sometimes read a whole table instead.
 */
const POSTGRES_PLANNER_SETTINGS = [
  'plan_cache_mode=force_generic_plan',
  'enable_seqscan=off',
  'enable_hashjoin=off',
  'enable_mergejoin=off',
  // Makes PostgreSQL read the tables of a CROSS JOIN in the order in which the statement names them, as SQLite does.
  'join_collapse_limit=1',
  'max_parallel_workers_per_gather=0',
  'jit=off',
];
/**
 * Time limits for statements and transactions in the database. The gateway's machine may lose its power or network without notice, and its
 * locks must not stay. The limit for a statement is shorter than the time for which the gateway waits. Otherwise the gateway would try
 * again while the first attempt is still running.
 */
const POSTGRES_TIMEOUT_SETTINGS = [
  `statement_timeout=${POSTGRES_QUERY_TIMEOUT_PER_ATTEMPT_MS - 2_000}`,
  `idle_in_transaction_session_timeout=${IDLE_POSTGRES_TRANSACTION_TIMEOUT_MS}`,
  'tcp_keepalives_idle=5',
  'tcp_keepalives_interval=3',
  'tcp_keepalives_count=3',
];

/**
 * A part of a FROM clause that makes a statement return before its changes are on the disk. It may only be used for changes that may be
 * lost in a crash.
 */
export const COMMIT_WITHOUT_WAITING_FOR_DISK_SQL = "(SELECT set_config('synchronous_commit', 'off', true)) AS lazily";

function openPool(url: string): pg.Pool {
  const pool = new pg.Pool({
    connectionString: url,
    max: MAX_POSTGRES_QUERY_CONNECTIONS_PER_GATEWAY,
    types,
    connectionTimeoutMillis: 5_000,
    idleTimeoutMillis: 300_000,
    query_timeout: POSTGRES_QUERY_TIMEOUT_PER_ATTEMPT_MS,
    options: [...POSTGRES_PLANNER_SETTINGS, ...POSTGRES_TIMEOUT_SETTINGS].map((setting) => `-c ${setting}`).join(' '),
  });
  // A connection may break at any time. Without these listeners, the error would end the process. Nothing else has to be done: the pool
  // replaces unused connections, and a query on a broken connection fails and is tried again.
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
   * Tries to connect until the database can be reached again. All waiting queries share these attempts. There may be thousands, and each
   * attempt of its own would also ask the name server.
   */
  async function reconnect() {
    let isBack = false;
    while (!isBack && !isClosed) {
      await new Promise((resolve) => setTimeout(resolve, POSTGRES_RETRY_INTERVAL_MS));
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
    const leftMs = () => startedAt + POSTGRES_QUERY_TIMEOUT_INCLUDING_RETRIES_MS - performance.now();
    for (;;) {
      // After the gateway has stopped, queries are never answered, so that the code that waits for them does not continue.
      if (isClosed) return new Promise(() => {});
      try {
        const answer = await run();
        const at = performance.now();
        if (at - answeredAt > DELAY_PUSHES_AFTER_POSTGRES_SILENCE_ABOVE_MS) returnedAt = at;
        answeredAt = at;
        return answer;
      } catch (error) {
        if (isClosed) continue;
        if (leftMs() < 0) throw error;
        if ((error as { code?: string }).code === POSTGRES_DEADLOCK_ERROR_CODE) continue;
        if (isOutdated(error)) {
          statements.clear();
          continue;
        }
        if (tookTooLong(error) ? failsWhenSlow : !isAway(error)) throw error;
        report('the database cannot be reached', error);
        if (performance.now() - answeredAt < RETRY_QUERY_SOON_IF_POSTGRES_ANSWERED_WITHIN_MS)
          await new Promise((resolve) => setTimeout(resolve, POSTGRES_RETRY_INTERVAL_MS));
        else await whenBack(leftMs());
        if (leftMs() < 0) throw error;
      }
    }
  }

  const queryOn =
    (client: Pick<pg.Pool, 'query'>, answerTimeoutMs = POSTGRES_QUERY_TIMEOUT_PER_ATTEMPT_MS): Query =>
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
  /**
   * Waits for a free connection to the database. Different kinds of queries take turns, so that thousands of one kind do not delay the
   * others.
   */
  async function inLane<T>(kind: string, work: () => Promise<T>): Promise<T> {
    const askedAt = performance.now();
    if (connected < MAX_POSTGRES_QUERY_CONNECTIONS_PER_GATEWAY) connected++;
    else await new Promise<void>((resolve) => lanes.add(kind, resolve));
    try {
      // A query that has waited too long for a free connection is not sent any more: the app that needs its result has probably reconnected
      // and asked again.
      if (performance.now() - askedAt > POSTGRES_QUERY_TIMEOUT_INCLUDING_RETRIES_MS)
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
  /**
   * Runs `work` in a transaction that has locked these names in the database. Callers in this process first wait for each other in
   * `inTurnOf`. If they waited in the database, each would occupy a connection.
   */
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
      // If a newer gateway has updated the tables, the database has had more updates than this gateway knows. It can still use the tables,
      // because an update only adds to them.
      for (const step of schema.slice(steps)) for (const sql of step.split(/;\s*\n/)) if (sql.trim()) await query(sql);
      await query('UPDATE version SET steps = ?', Math.max(steps, schema.length));
    },
    POSTGRES_SCHEMA_UPDATE_TIMEOUT_MS,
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
      // The database has read its clock at some moment between `askedAt` and `answeredAt`. If its time is between these two, the clocks may
      // agree, so the difference counts as 0.
      return Math.min(0, row!.ms - askedAt) + Math.max(0, row!.ms - answeredAt);
    },
    async close() {
      if (isClosed) return;
      const until = performance.now() + FINISH_POSTGRES_QUERIES_AT_SHUTDOWN_TIMEOUT_MS;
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
