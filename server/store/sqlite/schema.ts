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
  -- When its owner set the password. NULL: a version of the app filed it that put the friends into this copy, too.
  ALTER TABLE vault_copies ADD COLUMN password_set_at INTEGER;
  CREATE INDEX vault_copies_by_did ON vault_copies (did);
  CREATE TABLE account_people (
    did TEXT PRIMARY KEY,
    rev INTEGER NOT NULL,          -- counts its versions
    sealed TEXT NOT NULL,
    filed_at INTEGER NOT NULL
  ) STRICT;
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
  `
  -- Whose a file is, and when somebody last asked for it: what nobody wants any more makes room for new ones.
  CREATE TABLE files (
    cid TEXT PRIMARY KEY,
    did TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    asked_on INTEGER NOT NULL      -- in days since 1970
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX files_by_owner ON files (did, asked_on, bytes);
  DROP TABLE file_usage;
  `,
  `
  -- A full mailbox asks about each of its letters who gives way, so that stands here and not with the envelope.
  CREATE TABLE new_mail (
    recipient TEXT NOT NULL,
    letter INTEGER NOT NULL,
    size INTEGER NOT NULL,
    quiet INTEGER NOT NULL,        -- sent with "notify" false
    strange INTEGER NOT NULL,      -- words of somebody whom the recipient does not let see them
    expires_at INTEGER NOT NULL,
    PRIMARY KEY (recipient, letter)
  ) STRICT, WITHOUT ROWID;
  -- Letters are read in their order, since to look for each one would take minutes where a month of mail waits. A key of 38
  -- characters begins with the end of its sender's DID; the others are nearly all friend requests.
  CREATE TEMP TABLE old_letters (n INTEGER PRIMARY KEY, expires_at INTEGER, sender TEXT);
  INSERT INTO old_letters SELECT n, expires_at, iif(length(key) = 38, substr(key, 1, 16), '') FROM letters;
  CREATE TEMP TABLE friends (did TEXT, friend TEXT, PRIMARY KEY (did, friend)) WITHOUT ROWID;
  INSERT OR IGNORE INTO friends SELECT did, substr(viewer, -16) FROM visible;
  INSERT INTO new_mail
    SELECT recipient, letter, size, quiet,
      quiet = 0 AND NOT EXISTS (SELECT 1 FROM friends WHERE did = recipient AND friend = sender), expires_at
    FROM mail JOIN old_letters ON n = letter ORDER BY recipient, letter;
  DROP TABLE old_letters;
  DROP TABLE friends;
  DROP TABLE mail;
  ALTER TABLE new_mail RENAME TO mail;

  -- What each person has left here besides files: letters that wait, commits, copies of the account.
  CREATE TABLE text_usage (did TEXT PRIMARY KEY, bytes INTEGER NOT NULL) STRICT, WITHOUT ROWID;
  INSERT INTO text_usage SELECT did, sum(bytes) FROM (
    SELECT sender AS did, octet_length(payload_hex) AS bytes FROM commits
    UNION ALL SELECT did, octet_length(encrypted_blob) FROM vault_copies
  ) GROUP BY did;
  -- Whose room a letter takes. Those from before take nobody's.
  ALTER TABLE letters ADD COLUMN sender TEXT;

  -- It told who wrote to whom. The random id of each envelope keeps its hash from being guessed.
  ALTER TABLE accepted RENAME COLUMN delivery_ids TO hashes;
  UPDATE accepted SET hashes = hash_each(hashes);
  `,
  `
  -- A group as its log makes it, by the same rules as in the members' apps. No app could found one before.
  DROP TABLE group_roll;
  DROP TABLE group_logs;
  DROP TABLE commits;
  CREATE TABLE group_logs (group_id TEXT PRIMARY KEY, log TEXT NOT NULL) STRICT, WITHOUT ROWID;
  CREATE TABLE commits (
    group_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    sender TEXT NOT NULL,
    taken_at INTEGER NOT NULL,
    payload_hex TEXT NOT NULL,
    PRIMARY KEY (group_id, seq)
  ) STRICT;
  `,
  `
  -- They last for weeks, and old ones are looked for every few minutes.
  CREATE INDEX wakes_by_time ON wakes (at);
  `,
  `
  -- Invitations to a call that still stand. They ring once there is a wake id.
  CREATE TABLE ringing (
    caller TEXT NOT NULL,
    recipient TEXT NOT NULL,
    call_id TEXT NOT NULL,
    wake TEXT NOT NULL,
    mode TEXT NOT NULL,
    pulse INTEGER NOT NULL,        -- how often it has rung before
    next_at INTEGER,
    ends_at INTEGER NOT NULL,
    PRIMARY KEY (caller, recipient, call_id)
  ) STRICT, WITHOUT ROWID;
  `,
  `
  -- What wakes the readers of a letter, and who of them has still to be woken.
  ALTER TABLE letters ADD COLUMN wake TEXT;
  ALTER TABLE mail ADD COLUMN unwoken INTEGER NOT NULL DEFAULT 0;

  -- Two readers whose DIDs ended alike were counted as two and kept as one, so some letters waited for nobody.
  CREATE TEMP TABLE waiting (letter INTEGER PRIMARY KEY, readers INTEGER, size INTEGER);
  INSERT INTO waiting SELECT letter, count(*), max(size) FROM mail GROUP BY letter;
  -- Read once, since a month of letters may be gigabytes.
  CREATE TEMP TABLE kept (n INTEGER PRIMARY KEY, sender TEXT, counted INTEGER, readers INTEGER, size INTEGER);
  INSERT INTO kept SELECT n, sender, letters.readers, coalesce(waiting.readers, 0), size FROM letters LEFT JOIN waiting ON letter = n;
  DROP TABLE waiting;
  DELETE FROM letters WHERE n IN (SELECT n FROM kept WHERE readers = 0);
  UPDATE letters SET readers = (SELECT readers FROM kept WHERE n = letters.n)
    WHERE n IN (SELECT n FROM kept WHERE readers <> counted AND readers > 0);

  -- Whether a copy counts for the room of its owner: it does when they had proved who they are.
  ALTER TABLE vault_copies ADD COLUMN is_counted INTEGER NOT NULL DEFAULT 1;
  -- As it lies there: what was read before a kill had stayed in these sums.
  DELETE FROM text_usage;
  INSERT INTO text_usage SELECT did, sum(bytes) FROM (
    SELECT sender AS did, size + 200 * readers AS bytes FROM kept WHERE readers > 0 AND sender IS NOT NULL
    UNION ALL SELECT sender, octet_length(payload_hex) FROM commits
    UNION ALL SELECT did, octet_length(encrypted_blob) FROM vault_copies
  ) GROUP BY did;
  DROP TABLE kept;

  -- What was taken until now is known by former ids, as a PostgreSQL has to hear that takes this over within a day.
  INSERT INTO secrets SELECT 'former ids until', CAST((strftime('%s') + 86400) * 1000 AS TEXT) WHERE EXISTS (SELECT 1 FROM accepted);

  -- What the files of each person take, the smallest like any other.
  CREATE TABLE file_room (did TEXT PRIMARY KEY, bytes INTEGER NOT NULL) STRICT, WITHOUT ROWID;
  INSERT INTO file_room SELECT did, sum(max(bytes, 4096)) FROM files GROUP BY did;
  CREATE TRIGGER file_came AFTER INSERT ON files BEGIN
    INSERT INTO file_room VALUES (new.did, max(new.bytes, 4096)) ON CONFLICT (did) DO UPDATE SET bytes = bytes + excluded.bytes;
  END;
  CREATE TRIGGER file_went AFTER DELETE ON files BEGIN
    UPDATE file_room SET bytes = bytes - max(old.bytes, 4096) WHERE did = old.did;
  END;
  CREATE TRIGGER file_changed AFTER UPDATE OF did, bytes ON files BEGIN
    UPDATE file_room SET bytes = bytes - max(old.bytes, 4096) WHERE did = old.did;
    INSERT INTO file_room VALUES (new.did, max(new.bytes, 4096)) ON CONFLICT (did) DO UPDATE SET bytes = bytes + excluded.bytes;
  END;
  `,
  `
  -- Friends who do not see this person: all of them while that person hides.
  CREATE TABLE other_friends (did TEXT NOT NULL, friend TEXT NOT NULL, PRIMARY KEY (did, friend)) STRICT, WITHOUT ROWID;
  CREATE VIEW friends AS SELECT did, viewer AS friend FROM visible UNION ALL SELECT did, friend FROM other_friends;
  -- Older versions of the app name no friends while their user hides.
  ALTER TABLE presence ADD COLUMN names_friends INTEGER NOT NULL DEFAULT 0;
  `,
  `
  -- Networks in which the owners of account copies have logged in, as keyed hashes.
  CREATE TABLE homes (hash TEXT PRIMARY KEY, at INTEGER NOT NULL) STRICT, WITHOUT ROWID;
  CREATE INDEX vault_copies_current ON vault_copies (filed_at) WHERE replaced_at IS NULL;
  `,
  `
  -- Phones whose push service took nothing yet, by a hash of their endpoint: of each conversation the last letter, and the wake id.
  CREATE TABLE late_pushes (
    did TEXT NOT NULL,
    phone TEXT NOT NULL,
    host TEXT NOT NULL,
    thread TEXT NOT NULL,
    wake TEXT NOT NULL,
    letter INTEGER NOT NULL,
    is_friend INTEGER NOT NULL,
    tries INTEGER NOT NULL,
    next_at INTEGER NOT NULL,
    since INTEGER NOT NULL,
    PRIMARY KEY (did, phone, thread)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX late_pushes_next ON late_pushes (host, is_friend DESC, next_at);
  CREATE INDEX late_pushes_by_time ON late_pushes (since);
  `,
  `
  -- Handles under which a newer password took the place of somebody's former one, and when it was set. Nothing older is taken there.
  CREATE TABLE ended_passwords (did TEXT NOT NULL, quor_id TEXT NOT NULL, set_at INTEGER NOT NULL, PRIMARY KEY (did, quor_id)) STRICT, WITHOUT ROWID;
  `,
];
