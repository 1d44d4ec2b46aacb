import { storedLimits } from '../../storedLimits';

const DISK_BYTES_CHARGED_TO_SENDER_PER_DELAYED_PUSH = storedLimits.late_pushes.bytes;
const MIN_BYTES_COUNTED_IN_QUOTA_PER_FILE = storedLimits.files.bytes;

/**
 * The tables that several gateways share. To change them, add an entry at the end of this list. The table `version` says how many entries
 * the database has had. Gateways are updated one after the other, and those of the former release go on using the tables meanwhile. So an
 * entry may add tables, and columns with a default value, but must not remove anything.
 */
export const schema: readonly string[] = [
  `
  -- The gateways that run now, by the names that they took at their start.
  CREATE TABLE gateways (name TEXT PRIMARY KEY, seen_at BIGINT NOT NULL);

  CREATE TABLE secrets (name TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE bundles (did TEXT PRIMARY KEY, bundle TEXT NOT NULL);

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
    password_set_at BIGINT NOT NULL,  -- 0 where nobody knows it
    is_counted INTEGER NOT NULL       -- for the room of its owner: when they had proved who they are
  );
  CREATE INDEX vault_copies_by_handle ON vault_copies (quor_id, replaced_at);
  CREATE INDEX vault_copies_by_did ON vault_copies (did);
  CREATE INDEX vault_copies_replaced ON vault_copies (replaced_at) WHERE replaced_at IS NOT NULL;
  CREATE INDEX vault_copies_current ON vault_copies (filed_at) WHERE replaced_at IS NULL;
  -- Handles under which a newer password took the place of somebody's former one, and when it was set. Nothing older is taken there.
  CREATE TABLE ended_passwords (did TEXT NOT NULL, quor_id TEXT NOT NULL, set_at BIGINT NOT NULL, PRIMARY KEY (did, quor_id));
  -- Networks in which the owners of account copies have logged in, as keyed hashes.
  CREATE TABLE homes (hash TEXT PRIMARY KEY, at BIGINT NOT NULL);
  CREATE TABLE account_people (
    did TEXT PRIMARY KEY,
    rev BIGINT NOT NULL,           -- counts its versions
    sealed TEXT NOT NULL
  );

  -- Whose a file is, and when somebody last asked for it: what nobody wants any more makes room for new ones.
  CREATE TABLE files (
    cid TEXT PRIMARY KEY,
    did TEXT NOT NULL,
    bytes BIGINT NOT NULL,
    asked_on BIGINT NOT NULL       -- in days since 1970
  );
  CREATE INDEX files_by_owner ON files (did, asked_on, bytes);
  -- What the files of each person take, the smallest like any other.
  CREATE TABLE file_room (did TEXT PRIMARY KEY, bytes BIGINT NOT NULL);
  CREATE FUNCTION count_file() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
    IF TG_OP <> 'INSERT' THEN
      UPDATE file_room SET bytes = bytes - greatest(OLD.bytes, ${MIN_BYTES_COUNTED_IN_QUOTA_PER_FILE}) WHERE did = OLD.did; END IF; IF TG_OP <> 'DELETE' THEN
      INSERT INTO file_room VALUES (NEW.did, greatest(NEW.bytes, ${MIN_BYTES_COUNTED_IN_QUOTA_PER_FILE}))
      ON CONFLICT (did) DO UPDATE SET bytes = file_room.bytes + excluded.bytes; END IF; RETURN NULL; END $$;
  CREATE TRIGGER files_counted AFTER INSERT OR DELETE OR UPDATE OF did, bytes ON files FOR EACH ROW EXECUTE FUNCTION count_file();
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

  -- A narrow row for each person, since whoever files mail for them changes it. Texts that are keys are compared as bytes.
  CREATE TABLE people (
    did TEXT COLLATE "C" PRIMARY KEY,
    last BIGINT NOT NULL DEFAULT 0,     -- the number of their last letter
    places TEXT NOT NULL DEFAULT '',    -- the gateways where they are connected, each behind a blank
    count INTEGER NOT NULL DEFAULT 0,   -- what waits for them
    bytes BIGINT NOT NULL DEFAULT 0,
    quiet INTEGER NOT NULL DEFAULT 0,
    strange INTEGER NOT NULL DEFAULT 0
  ) WITH (fillfactor = 40);
  CREATE TABLE mail (
    recipient TEXT COLLATE "C" NOT NULL,
    n BIGINT NOT NULL,                  -- their letters are numbered without a gap, in the order in which they can be read
    key TEXT NOT NULL,                  -- made from sender and envelope, the same for every repeat
    sender TEXT NOT NULL,
    accepted_at BIGINT NOT NULL,
    expires_at BIGINT NOT NULL,
    size INTEGER NOT NULL,
    quiet SMALLINT NOT NULL,            -- sent with "notify" false
    strange SMALLINT NOT NULL,          -- words of somebody whom the recipient does not let see them
    wake TEXT,                          -- what wakes the recipient, until somebody has seen to that
    letter BIGINT,                      -- an envelope for many lies in "letters"
    envelope TEXT,
    waking_since BIGINT,                -- when a gateway began to wake the recipient. It may have ended since
    PRIMARY KEY (recipient, n)
  );
  CREATE INDEX mail_to_wake_for ON mail (accepted_at) WHERE wake IS NOT NULL;
  CREATE INDEX mail_by_letter ON mail (letter) WHERE letter IS NOT NULL;
  -- Each gateway takes one at its start, and numbers its letters to many from there.
  CREATE SEQUENCE letter_blocks;
  CREATE TABLE letters (
    id BIGINT PRIMARY KEY,
    sender TEXT NOT NULL,
    size INTEGER NOT NULL,
    expires_at BIGINT NOT NULL,
    envelope TEXT NOT NULL
  );
  -- They are encrypted, so to compress them is lost time.
  ALTER TABLE mail ALTER envelope SET STORAGE EXTERNAL;
  ALTER TABLE letters ALTER envelope SET STORAGE EXTERNAL;
  -- Hashes of the delivery ids of a day, to recognise what is sent again.
  CREATE TABLE accepted (
    id TEXT COLLATE "C" PRIMARY KEY,
    at BIGINT NOT NULL,
    source INTEGER NOT NULL DEFAULT 0   -- the number of a network that floods the gateway
  );
  CREATE INDEX accepted_by_time ON accepted USING brin (at);

  -- Invitations to a call that still stand. They ring once there is a wake id.
  CREATE TABLE ringing (
    caller TEXT NOT NULL,
    recipient TEXT NOT NULL,
    call_id TEXT NOT NULL,
    wake TEXT NOT NULL,
    mode TEXT NOT NULL,
    pulse INTEGER NOT NULL,        -- how often it has rung before
    next_at BIGINT,
    ends_at BIGINT NOT NULL,
    PRIMARY KEY (caller, recipient, call_id)
  );
  CREATE INDEX ringing_by_recipient ON ringing (recipient);
  CREATE TABLE wakes (
    id TEXT PRIMARY KEY,
    sender TEXT NOT NULL,
    is_call INTEGER NOT NULL,
    call_mode TEXT NOT NULL,
    at BIGINT NOT NULL
  );
  CREATE INDEX wakes_by_time ON wakes (at);

  -- What each person has left here besides files: letters that wait, commits, copies of the account.
  CREATE TABLE text_usage (did TEXT PRIMARY KEY, bytes BIGINT NOT NULL);
  -- What letters change of that, written with them. Added up every few seconds: several gateways would wait for each other there.
  CREATE TABLE text_changes (did TEXT NOT NULL, bytes BIGINT NOT NULL);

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
  -- Friends who do not see this person: all of them while that person hides.
  CREATE TABLE other_friends (did TEXT NOT NULL, friend TEXT NOT NULL, PRIMARY KEY (did, friend));
  CREATE VIEW friends AS SELECT did, viewer AS friend FROM visible UNION ALL SELECT did, friend FROM other_friends;
  -- On which gateways people are, and whether they have said there how they want to be seen. After a crash all gateways say it anew;
  -- what is left until then keeps friends in sight.
  CREATE TABLE present (
    did TEXT NOT NULL,
    gateway TEXT NOT NULL,
    shown BIGINT NOT NULL,
    PRIMARY KEY (did, gateway)
  );
  CREATE INDEX present_by_gateway ON present (gateway);

  -- Phones whose push service took nothing yet, by a hash of their endpoint: of each conversation the last letter, and the wake id.
  CREATE TABLE late_pushes (
    did TEXT NOT NULL,
    phone TEXT NOT NULL,
    host TEXT NOT NULL,
    thread TEXT NOT NULL,
    wake TEXT NOT NULL,
    letter BIGINT NOT NULL,
    is_friend INTEGER NOT NULL,
    tries INTEGER NOT NULL,
    next_at BIGINT NOT NULL,
    since BIGINT NOT NULL,
    sender TEXT NOT NULL,          -- who wrote the letter: it counts for them
    PRIMARY KEY (did, phone, thread)
  );
  CREATE FUNCTION count_late_push() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
    INSERT INTO text_changes SELECT CASE TG_OP WHEN 'INSERT' THEN NEW.sender ELSE OLD.sender END,
      CASE TG_OP WHEN 'INSERT' THEN ${DISK_BYTES_CHARGED_TO_SENDER_PER_DELAYED_PUSH} ELSE -${DISK_BYTES_CHARGED_TO_SENDER_PER_DELAYED_PUSH} END; RETURN NULL; END $$;
  CREATE TRIGGER late_pushes_counted AFTER INSERT OR DELETE ON late_pushes FOR EACH ROW EXECUTE FUNCTION count_late_push();
  CREATE INDEX late_pushes_next ON late_pushes (host, is_friend DESC, next_at);
  CREATE INDEX late_pushes_by_time ON late_pushes (since);
  `,
];
