/**
 * The common interface of both databases: SQLite for a single gateway, PostgreSQL for several. It is asynchronous, and takes SQL that both
 * understand.
 *
 * Both understand `?` for each value; texts, whole numbers and bytes; a list as JSON in `json_each(?)`, with the column `value` (a text:
 * compare numbers by `CAST(value AS BIGINT)`); `ON CONFLICT` instead of `OR REPLACE` and `OR IGNORE`; no `rowid`.
 */
export type Value = string | number | null | Uint8Array;

/** Replaces NUL characters, because PostgreSQL refuses them, and Node 22 cuts off texts from SQLite there. */
export const withoutNul = (value: Value): Value =>
  typeof value === 'string' && value.includes('\0') ? value.replaceAll('\0', '\ufffd') : value;

export type Query = <Row = unknown>(sql: string, ...values: Value[]) => Promise<Row[]>;

export type Store = {
  query: Query;
  /**
   * Runs `work` in a transaction, while no gateway does anything else under the same name. `work` has to use the `query` that it gets. If
   * it fails, nothing is written. After a lost connection, it may run again from its beginning.
   *
   * Callers with several names have to use one order for them. Otherwise two callers could wait for each other.
   */
  alone<T>(names: string | readonly string[], work: (query: Query) => Promise<T>): Promise<T>;
  /** Resolves when all changes that were answered so far are on disk. */
  committed(): Promise<void>;
  /** When the database answered again after an outage, by `performance.now`. Everybody who waited for it comes at that moment. */
  returnedAt?(): number;
};

/** Returns the first row of an answer, or undefined. */
export const one = async <Row>(rows: Promise<Row[]>): Promise<Row | undefined> => (await rows)[0];

/**
 * SQL for a column that says whether such rows exist. With `EXISTS`, PostgreSQL would read the whole table as long as it takes the table
 * for a small one. That may be a minute after somebody has written a million rows there.
 */
export const isThere = (rows: string) => `(SELECT 1 ${rows} LIMIT 1) IS NOT NULL`;
