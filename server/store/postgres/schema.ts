/** The tables that several gateways share. A change is a new entry at the end: the table `version` counts the entries it has seen. */
export const schema: readonly string[] = [
  `
  -- The gateways that run now, by the names that they took at their start.
  CREATE TABLE gateways (name TEXT PRIMARY KEY, seen_at BIGINT NOT NULL);

  CREATE TABLE secrets (name TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE bundles (did TEXT PRIMARY KEY, bundle TEXT NOT NULL, stored_at BIGINT NOT NULL);

  -- People are found by the beginning of a DID, so its order has to be that of its bytes.
  CREATE TABLE handles (
    quor_id TEXT PRIMARY KEY,
    did TEXT COLLATE "C" NOT NULL,
    nickname TEXT NOT NULL,
    avatar TEXT NOT NULL,
    registered_at BIGINT NOT NULL
  );
  CREATE INDEX handles_by_did ON handles (did, registered_at);

  -- The newest copy of a handle has no "replaced_at".
  CREATE TABLE vault_copies (
    quor_id TEXT NOT NULL,
    did TEXT NOT NULL,
    nickname TEXT NOT NULL,
    token_hash TEXT NOT NULL,
    encrypted_blob TEXT NOT NULL,
    filed_at BIGINT NOT NULL,
    replaced_at BIGINT,
    password_set_at BIGINT         -- see the other schema
  );
  CREATE INDEX vault_copies_by_handle ON vault_copies (quor_id, replaced_at);
  CREATE INDEX vault_copies_by_did ON vault_copies (did);
  CREATE INDEX vault_copies_replaced ON vault_copies (replaced_at) WHERE replaced_at IS NOT NULL;
  CREATE TABLE account_people (
    did TEXT PRIMARY KEY,
    rev BIGINT NOT NULL,           -- counts its versions
    sealed TEXT NOT NULL,
    filed_at BIGINT NOT NULL
  );

  -- Whose a file is, and when somebody last asked for it: what nobody wants any more makes room for new ones.
  CREATE TABLE files (
    cid TEXT PRIMARY KEY,
    did TEXT NOT NULL,
    bytes BIGINT NOT NULL,
    asked_on BIGINT NOT NULL       -- in days since 1970
  );
  CREATE INDEX files_by_owner ON files (did, asked_on, bytes);
  -- What lies in folders where a gateway stands alone: files and backups. Without a name: not whole yet.
  CREATE TABLE contents (
    id TEXT PRIMARY KEY,
    name TEXT COLLATE "C" UNIQUE,
    size BIGINT,
    begun_at BIGINT NOT NULL
  );
  CREATE INDEX contents_unfinished ON contents (begun_at) WHERE name IS NULL;
  CREATE TABLE pieces (
    content TEXT NOT NULL REFERENCES contents ON DELETE CASCADE,
    n BIGINT NOT NULL,
    bytes BYTEA NOT NULL,
    PRIMARY KEY (content, n)
  );
  -- They are encrypted: nothing makes them smaller.
  ALTER TABLE pieces ALTER COLUMN bytes SET STORAGE EXTERNAL;

  CREATE TABLE subscriptions (
    endpoint TEXT PRIMARY KEY,
    did TEXT NOT NULL,
    p256dh TEXT NOT NULL,
    auth TEXT NOT NULL,
    subscribed_at BIGINT NOT NULL
  );
  CREATE INDEX subscriptions_by_did ON subscriptions (did);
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
