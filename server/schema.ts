/** The gateway's tables. A change is a new entry at the end: the file's `user_version` counts the entries it has seen. */
export const schema: readonly string[] = [
  `
  -- The gateway's own keys and secrets.
  CREATE TABLE secrets (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT, WITHOUT ROWID;

  -- An envelope is stored once, however many people it is for; "n" is the order of acceptance.
  CREATE TABLE letters (
    n INTEGER PRIMARY KEY,
    key TEXT NOT NULL,             -- made from sender and envelope, the same for every repeat
    accepted_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    readers INTEGER NOT NULL,      -- how many have not saved it yet; it goes with the last one
    envelope TEXT NOT NULL
  ) STRICT;
  CREATE TABLE mail (
    recipient TEXT NOT NULL,
    letter INTEGER NOT NULL,
    size INTEGER NOT NULL,
    quiet INTEGER NOT NULL,        -- sent with "notify" false
    PRIMARY KEY (recipient, letter)
  ) STRICT, WITHOUT ROWID;
  -- Delivery ids of the last day, a row for each commit, to recognise what is sent again. Read into memory at the start.
  CREATE TABLE accepted (at INTEGER NOT NULL, delivery_ids TEXT NOT NULL) STRICT;

  CREATE TABLE bundles (did TEXT PRIMARY KEY, bundle TEXT NOT NULL, stored_at INTEGER NOT NULL) STRICT, WITHOUT ROWID;

  CREATE TABLE group_logs (
    group_id TEXT PRIMARY KEY,
    latest_seq INTEGER NOT NULL,
    founder TEXT NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE commits (
    group_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    sender TEXT NOT NULL,
    payload_hex TEXT NOT NULL,
    PRIMARY KEY (group_id, seq)
  ) STRICT;
  CREATE TABLE group_roll (
    group_id TEXT NOT NULL,
    did TEXT NOT NULL,
    banned_by INTEGER,             -- the commit that banned this person
    PRIMARY KEY (group_id, did)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE presence (
    did TEXT PRIMARY KEY,
    mode TEXT NOT NULL,
    allow TEXT NOT NULL,           -- JSON list of those who may see this person
    last_seen INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  -- The same lists the other way round: whom may the viewer see?
  CREATE TABLE visible (viewer TEXT NOT NULL, did TEXT NOT NULL, PRIMARY KEY (viewer, did)) STRICT, WITHOUT ROWID;

  CREATE TABLE handles (
    quor_id TEXT PRIMARY KEY,
    did TEXT NOT NULL,
    nickname TEXT NOT NULL,
    avatar TEXT NOT NULL,
    registered_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX handles_by_did ON handles (did, registered_at);

  -- The newest copy of a handle has no "replaced_at".
  CREATE TABLE vault_copies (
    quor_id TEXT NOT NULL,
    did TEXT NOT NULL,
    nickname TEXT NOT NULL,
    token_hash TEXT NOT NULL,
    encrypted_blob TEXT NOT NULL,
    filed_at INTEGER NOT NULL,
    replaced_at INTEGER
  ) STRICT;
  CREATE INDEX vault_copies_by_handle ON vault_copies (quor_id, replaced_at);

  CREATE TABLE file_usage (did TEXT PRIMARY KEY, bytes INTEGER NOT NULL) STRICT, WITHOUT ROWID;

  CREATE TABLE subscriptions (
    endpoint TEXT PRIMARY KEY,
    did TEXT NOT NULL,
    p256dh TEXT NOT NULL,
    auth TEXT NOT NULL,
    subscribed_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX subscriptions_by_did ON subscriptions (did);
  CREATE TABLE wakes (
    id TEXT PRIMARY KEY,
    sender TEXT NOT NULL,
    is_call INTEGER NOT NULL,
    call_mode TEXT NOT NULL,
    at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  `,
  `
  -- Who may see this person. In the order in which it is written: one list at a time touches few pages.
  CREATE TABLE visible_to (
    did TEXT NOT NULL,
    viewer TEXT NOT NULL,
    PRIMARY KEY (did, viewer)
  ) STRICT, WITHOUT ROWID;
  INSERT INTO visible_to SELECT did, viewer FROM visible ORDER BY did, viewer;
  DROP TABLE visible;
  ALTER TABLE visible_to RENAME TO visible;

  -- Without the list itself, which every look at a mode or a time had to pass.
  ALTER TABLE presence DROP COLUMN allow;
  CREATE INDEX fuzzy_presence ON presence (last_seen) WHERE mode = 'fuzzy';

  -- JSON list of those who may ban besides the founder, who names them.
  ALTER TABLE group_logs ADD COLUMN admins TEXT NOT NULL DEFAULT '[]';
  `,
];
