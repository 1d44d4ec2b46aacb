/**
 * The common interface of the two databases: SQLite for a single gateway, PostgreSQL for several. All functions are asynchronous, and take
 * SQL that works in both.
 *
 * This SQL may contain: `?` for each value; texts, whole numbers and bytes; a list as a JSON text in `json_each(?)`, whose column `value`
 * is a text (compare numbers by `CAST(value AS BIGINT)`); `ON CONFLICT`, but not `OR REPLACE` and `OR IGNORE`; no `rowid`.
 */
export type Value = string | number | null | Uint8Array;

/** Replaces NUL characters in a text. PostgreSQL refuses them, and Node 22 cuts off a text from SQLite at the first one. */
export const withoutNul = (value: Value): Value =>
  typeof value === 'string' && value.includes('\0') ? value.replaceAll('\0', '\ufffd') : value;

export type Query = <Row = unknown>(sql: string, ...values: Value[]) => Promise<Row[]>;

export type Store = {
  query: Query;
  /**
   * Runs `work` in a transaction. Meanwhile, no gateway runs other work under the same name. `work` has to use the `query` that it gets. If
   * it fails, nothing is written. After a lost connection, it may run again from its beginning.
   *
   * If several places in the code lock the same names, they have to pass them in the same order. Otherwise two callers could wait for each
   * other forever.
   */
  alone<T>(names: string | readonly string[], work: (query: Query) => Promise<T>): Promise<T>;
  /** Resolves when all changes so far are on the disk. */
  committed(): Promise<void>;
  /**
   * When the database became available again after its last outage, as a time of `performance.now`. At that moment, all waiting clients
   * send their messages together.
   */
  returnedAt?(): number;
};

/** Returns the first row of a query's answer, or undefined if there is none. */
export const one = async <Row>(rows: Promise<Row[]>): Promise<Row | undefined> => (await rows)[0];

/**
 * SQL that is true if a query finds at least one row. `rows` is the part of this query from FROM on. `EXISTS` would mean the same. But
 * PostgreSQL would then read the whole table while it takes it for a small one, and it may do so for a minute after a million rows were
 * written.
 */
export const isThere = (rows: string) => `(SELECT 1 ${rows} LIMIT 1) IS NOT NULL`;
