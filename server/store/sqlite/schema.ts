import { storedLimits } from '../../storedLimits';

const DISK_BYTES_CHARGED_TO_SENDER_PER_DELAYED_PUSH = storedLimits.late_pushes.bytes;
const MIN_BYTES_COUNTED_IN_QUOTA_PER_FILE = storedLimits.files.bytes;

/**
 * The tables of a single gateway. To change them, add an entry at the end of this list. SQLite stores in `user_version` how many entries
 * the file has had.
 */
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
    envelope TEXT NOT NULL,
    sender TEXT NOT NULL,          -- whose room it takes
    wake TEXT                      -- what wakes its readers
  ) STRICT;
  -- A full mailbox asks about each of its letters who gives way, so that stands here and not with the envelope.
  CREATE TABLE mail (
    recipient TEXT NOT NULL,
    letter INTEGER NOT NULL,
    size INTEGER NOT NULL,
    quiet INTEGER NOT NULL,        -- sent with "notify" false
    strange INTEGER NOT NULL,      -- words of somebody whom the recipient does not let see them
    expires_at INTEGER NOT NULL,
    unwoken INTEGER NOT NULL,      -- its reader has still to be woken
    PRIMARY KEY (recipient, letter)
  ) STRICT, WITHOUT ROWID;
  -- A fingerprint for each reader of the letters of the last day, to recognise what is sent again. Read into memory at the start.
  -- A row for each commit: "source" is 0, or the number of a network that floods the gateway.
  CREATE TABLE accepted (at INTEGER NOT NULL, source INTEGER NOT NULL, marks TEXT NOT NULL) STRICT;
  CREATE INDEX accepted_floods ON accepted (source, at) WHERE source <> 0;

  CREATE TABLE bundles (did TEXT PRIMARY KEY, bundle TEXT NOT NULL) STRICT, WITHOUT ROWID;

  -- A group as its log makes it, by the same rules as in the members' apps.
  CREATE TABLE group_logs (group_id TEXT PRIMARY KEY, log TEXT NOT NULL) STRICT, WITHOUT ROWID;
  CREATE TABLE commits (
    group_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    sender TEXT NOT NULL,
    taken_at INTEGER NOT NULL,
    payload_hex TEXT NOT NULL,
    PRIMARY KEY (group_id, seq)
  ) STRICT;

  CREATE TABLE presence (did TEXT PRIMARY KEY, mode TEXT NOT NULL, last_seen INTEGER NOT NULL) STRICT, WITHOUT ROWID;
  CREATE INDEX fuzzy_presence ON presence (last_seen) WHERE mode = 'fuzzy';
  -- Who may see this person. In the order in which it is written: one list at a time touches few pages.
  CREATE TABLE visible (did TEXT NOT NULL, viewer TEXT NOT NULL, PRIMARY KEY (did, viewer)) STRICT, WITHOUT ROWID;
  -- Friends who do not see this person: all of them while that person hides.
  CREATE TABLE other_friends (did TEXT NOT NULL, friend TEXT NOT NULL, PRIMARY KEY (did, friend)) STRICT, WITHOUT ROWID;
  CREATE VIEW friends AS SELECT did, viewer AS friend FROM visible UNION ALL SELECT did, friend FROM other_friends;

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
    replaced_at INTEGER,
    password_set_at INTEGER NOT NULL,  -- 0 where nobody knows it
    is_counted INTEGER NOT NULL        -- for the room of its owner: when they had proved who they are
  ) STRICT;
  CREATE INDEX vault_copies_by_handle ON vault_copies (quor_id, replaced_at);
  CREATE INDEX vault_copies_by_did ON vault_copies (did);
  CREATE INDEX vault_copies_current ON vault_copies (filed_at) WHERE replaced_at IS NULL;
  -- Handles under which a newer password took the place of somebody's former one, and when it was set. Nothing older is taken there.
  CREATE TABLE ended_passwords (did TEXT NOT NULL, quor_id TEXT NOT NULL, set_at INTEGER NOT NULL, PRIMARY KEY (did, quor_id)) STRICT, WITHOUT ROWID;
  CREATE TABLE account_people (
    did TEXT PRIMARY KEY,
    rev INTEGER NOT NULL,          -- counts its versions
    sealed TEXT NOT NULL
  ) STRICT;
  -- Networks in which the owners of account copies have logged in, as keyed hashes.
  CREATE TABLE homes (hash TEXT PRIMARY KEY, at INTEGER NOT NULL) STRICT, WITHOUT ROWID;

  -- Whose a file is, and when somebody last asked for it: what nobody wants any more makes room for new ones.
  CREATE TABLE files (
    cid TEXT PRIMARY KEY,
    did TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    asked_on INTEGER NOT NULL      -- in days since 1970
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX files_by_owner ON files (did, asked_on, bytes);
  -- What the files of each person take, the smallest like any other.
  CREATE TABLE file_room (did TEXT PRIMARY KEY, bytes INTEGER NOT NULL) STRICT, WITHOUT ROWID;
  CREATE TRIGGER file_came AFTER INSERT ON files BEGIN
    INSERT INTO file_room VALUES (new.did, max(new.bytes, ${MIN_BYTES_COUNTED_IN_QUOTA_PER_FILE})) ON CONFLICT (did) DO UPDATE SET bytes = bytes + excluded.bytes;
  END;
  CREATE TRIGGER file_went AFTER DELETE ON files BEGIN
    UPDATE file_room SET bytes = bytes - max(old.bytes, ${MIN_BYTES_COUNTED_IN_QUOTA_PER_FILE}) WHERE did = old.did;
  END;
  CREATE TRIGGER file_changed AFTER UPDATE OF did, bytes ON files BEGIN
    UPDATE file_room SET bytes = bytes - max(old.bytes, ${MIN_BYTES_COUNTED_IN_QUOTA_PER_FILE}) WHERE did = old.did;
    INSERT INTO file_room VALUES (new.did, max(new.bytes, ${MIN_BYTES_COUNTED_IN_QUOTA_PER_FILE})) ON CONFLICT (did) DO UPDATE SET bytes = bytes + excluded.bytes;
  END;
  -- What each person has left here besides files: letters that wait, commits, copies of the account.
  CREATE TABLE text_usage (did TEXT PRIMARY KEY, bytes INTEGER NOT NULL) STRICT, WITHOUT ROWID;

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
  -- They last for weeks, and old ones are looked for every few minutes.
  CREATE INDEX wakes_by_time ON wakes (at);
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
    sender TEXT NOT NULL,          -- who wrote the letter: it counts for them
    PRIMARY KEY (did, phone, thread)
  ) STRICT, WITHOUT ROWID;
  CREATE TRIGGER late_push_came AFTER INSERT ON late_pushes BEGIN
    INSERT INTO text_usage VALUES (new.sender, ${DISK_BYTES_CHARGED_TO_SENDER_PER_DELAYED_PUSH}) ON CONFLICT (did) DO UPDATE SET bytes = bytes + excluded.bytes;
  END;
  CREATE TRIGGER late_push_went AFTER DELETE ON late_pushes BEGIN
    INSERT INTO text_usage VALUES (old.sender, -${DISK_BYTES_CHARGED_TO_SENDER_PER_DELAYED_PUSH}) ON CONFLICT (did) DO UPDATE SET bytes = bytes + excluded.bytes;
  END;
  CREATE INDEX late_pushes_next ON late_pushes (host, is_friend DESC, next_at);
  CREATE INDEX late_pushes_by_time ON late_pushes (since);
  `,
];
