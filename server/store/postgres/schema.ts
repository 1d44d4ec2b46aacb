/** The tables that several gateways share. A change is a new entry at the end: the table `version` counts the entries it has seen. */
export const schema: readonly string[] = [
  `
  -- The gateways that run now, by the names that they took at their start.
  CREATE TABLE gateways (name TEXT PRIMARY KEY, seen_at BIGINT NOT NULL);

  CREATE TABLE secrets (name TEXT PRIMARY KEY, value TEXT NOT NULL);
  `,
];
