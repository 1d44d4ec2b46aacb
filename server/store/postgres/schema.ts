/** The tables that several gateways share. A change is a new entry at the end: the table `version` counts the entries it has seen. */
export const schema: readonly string[] = [
  `
  -- The gateways that run now, by the names that they took at their start.
  CREATE TABLE gateways (name TEXT PRIMARY KEY, seen_at BIGINT NOT NULL);

  CREATE TABLE secrets (name TEXT PRIMARY KEY, value TEXT NOT NULL);
  `,
  `
  -- A group as its log makes it.
  CREATE TABLE group_logs (group_id TEXT PRIMARY KEY, log TEXT NOT NULL);
  CREATE TABLE commits (
    group_id TEXT NOT NULL,
    seq BIGINT NOT NULL,
    sender TEXT NOT NULL,
    taken_at BIGINT NOT NULL,
    payload_hex TEXT NOT NULL,
    PRIMARY KEY (group_id, seq)
  );
  CREATE INDEX commits_by_time ON commits (taken_at);

  CREATE TABLE presence (did TEXT PRIMARY KEY, mode TEXT NOT NULL, last_seen BIGINT NOT NULL);
  CREATE INDEX fuzzy_presence ON presence (last_seen) WHERE mode = 'fuzzy';
  -- Who may see this person.
  CREATE TABLE visible (did TEXT NOT NULL, viewer TEXT NOT NULL, PRIMARY KEY (did, viewer));
  -- On which gateways people are, and whether they have said there how they want to be seen. After a crash all gateways say it anew.
  CREATE UNLOGGED TABLE present (
    did TEXT NOT NULL,
    gateway TEXT NOT NULL,
    shown BIGINT NOT NULL,
    PRIMARY KEY (did, gateway)
  );
  CREATE INDEX present_by_gateway ON present (gateway);
  `,
];
