/**
 * What the gateway keeps, as everybody here asks for it: in SQL that both databases read, and with an answer that comes later.
 * One gateway has SQLite in its data folder; several share one PostgreSQL.
 *
 * What both read: `?` for each value, texts, whole numbers and bytes; a list as JSON text in `json_each(?)`, whose column is `value` (a
 * text: compare numbers by `CAST(value AS BIGINT)`); `ON CONFLICT` instead of `OR REPLACE` and `OR IGNORE`; no `rowid`.
 */
export type Value = string | number | null | Uint8Array;

/** No text has a NUL, nor has any honest one: PostgreSQL takes none, and Node 22 reads SQLite's texts only up to there. */
export const plain = (value: Value): Value =>
  typeof value === 'string' && value.includes('\0') ? value.replaceAll('\0', '\ufffd') : value;

export type Query = <Row = unknown>(sql: string, ...values: Value[]) => Promise<Row[]>;

export type Store = {
  query: Query;
  /**
   * Nobody else who names the same thing works on it meanwhile, on none of the gateways. All that `work` asks for has to go through
   * its own `query`; when it fails, nothing of it was written. After a lost connection it may run again from its beginning.
   * Whoever names several things does so in one order, or two would wait for each other.
   */
  alone<T>(names: string | readonly string[], work: (query: Query) => Promise<T>): Promise<T>;
  /** Resolves once all that was answered so far is on disk. */
  committed(): Promise<void>;
  /** When it answered again after it had been away for a while, by `performance.now`: all that waited for it comes then. */
  returnedAt?(): number;
};

/** The one row of an answer, if there is one. */
export const one = async <Row>(rows: Promise<Row[]>): Promise<Row | undefined> => (await rows)[0];

/**
 * Whether there are such rows, as a column of an answer. For an EXISTS in this place PostgreSQL reads the whole table, as long as it takes
 * it for a small one: that may be a minute after somebody has written a million rows there.
 */
export const isThere = (rows: string) => `(SELECT 1 ${rows} LIMIT 1) IS NOT NULL`;
