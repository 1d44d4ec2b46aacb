/**
 * Limits for everything that the gateway stores, by table and folder: for whom an entry counts, how much one account may have, and what
 * happens when the limit is reached. Accounts cost nothing, so everything that counts for an account also counts for its network address
 * (`sources`). When an address has filled its share of the disk, the log names it.
 */

type StoredLimit = {
  /**
   * Whose storage space an entry in this table or folder uses up. `gateway`: nobody's, because only the gateway itself adds such entries.
   */
  countsFor: 'owner' | 'sender' | 'address of the sender' | 'gateway';
  /**
   * How many bytes each entry in this table or folder uses on the disk besides its content, for example in indexes. For `files`, how many
   * bytes each file counts at least.
   */
  bytes?: number;
  /** How many entries one account may have in this table or folder. If `countsFor` names an address, how many one address may have. */
  most?: number;
  atLimit: string;
};

/**
 * A stored file counts as at least this many bytes, however small it is. An ext4 disk has one inode for each 16 kB, so thousands of small
 * files could use up all inodes while there is still free space.
 */
const DISK_BYTES_EQUIVALENT_TO_ONE_INODE = 16_384;
const DEVELOPER_NOTE_STORAGE_LIMIT_NEVER_REACHED = 'nothing: it has a few entries';
const DEVELOPER_NOTE_ENTRY_REFUSED_AT_STORAGE_LIMIT = 'it is refused, and the app says so';
const DEVELOPER_NOTE_MESSAGE_REFUSED_AT_STORAGE_LIMIT = 'the envelope is refused, and its sender sees that it failed';

export const storedLimits = {
  secrets: { countsFor: 'gateway', atLimit: DEVELOPER_NOTE_STORAGE_LIMIT_NEVER_REACHED },

  /** The text of each envelope. Besides the length of the text, `EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT` is counted for each recipient. */
  letters: { countsFor: 'sender', atLimit: DEVELOPER_NOTE_MESSAGE_REFUSED_AT_STORAGE_LIMIT },
  mail: { countsFor: 'sender', atLimit: DEVELOPER_NOTE_MESSAGE_REFUSED_AT_STORAGE_LIMIT },
  accepted: {
    countsFor: 'address of the sender',
    most: 1_000_000,
    atLimit:
      'the oldest of that address go: an envelope that is sent again after them arrives twice, and the app drops it',
  },
  wakes: { countsFor: 'sender', bytes: 200, atLimit: 'further envelopes of the sender are refused' },
  ringing: { countsFor: 'sender', most: 500, atLimit: 'the call does not ring on a closed phone' },
  late_pushes: {
    countsFor: 'sender',
    bytes: 1_000,
    atLimit: 'the reader is not woken, and finds the message when they open the app',
  },

  bundles: { countsFor: 'owner', bytes: 400, most: 1, atLimit: DEVELOPER_NOTE_ENTRY_REFUSED_AT_STORAGE_LIMIT },
  handles: { countsFor: 'owner', bytes: 300, most: 5, atLimit: 'the oldest handle of the account goes' },
  subscriptions: { countsFor: 'owner', bytes: 500, most: 10, atLimit: 'the oldest phone of the account goes' },
  presence: { countsFor: 'owner', bytes: 100, most: 1, atLimit: 'friends do not see who is online' },
  visible: { countsFor: 'owner', bytes: 100, most: 5_000, atLimit: 'names that are new in the list are left out' },
  other_friends: {
    countsFor: 'owner',
    bytes: 100,
    most: 5_000,
    atLimit: 'names that are new in the list are left out',
  },

  /**
   * The signed changes in the logs of groups. `groupBudgets` also limits how often a member may change a group. If a member reaches that
   * limit, further changes wait in the member's app.
   */
  commits: { countsFor: 'sender', atLimit: 'the change of the group is refused, and the app says so' },
  /** Snapshots of groups. The gateway makes them from the commits in a group's log, and they never take more space than the commits. */
  group_logs: { countsFor: 'sender', atLimit: 'the change of the group is refused, and the app says so' },

  /**
   * Encrypted copies of accounts. `most` only counts copies under handles that the account has not registered. Copies that were stored
   * without a login are limited for each address. Copies under handles that nobody has registered are deleted after 30 days.
   */
  vault_copies: { countsFor: 'owner', bytes: 300, most: 20, atLimit: DEVELOPER_NOTE_ENTRY_REFUSED_AT_STORAGE_LIMIT },
  ended_passwords: { countsFor: 'owner', bytes: 150, most: 25, atLimit: 'the oldest go' },
  account_people: { countsFor: 'owner', bytes: 100, most: 1, atLimit: DEVELOPER_NOTE_ENTRY_REFUSED_AT_STORAGE_LIMIT },
  /** The networks from which the owners of account copies have logged in. */
  homes: {
    countsFor: 'owner',
    bytes: 100,
    atLimit: 'the owner may have to wait there while others guess at the password',
  },

  files: {
    countsFor: 'owner',
    bytes: DISK_BYTES_EQUIVALENT_TO_ONE_INODE,
    atLimit: 'files that nobody has asked for in 90 days go, then it is refused',
  },
  /** How much space each account uses. The gateway compares these numbers with the limits of the account. */
  file_room: { countsFor: 'owner', most: 1, atLimit: 'it goes with the last thing of the account' },
  text_usage: { countsFor: 'owner', most: 1, atLimit: 'it goes with the last thing of the account' },

  // The following tables exist only in PostgreSQL, and not in the SQLite database of a single gateway.
  version: { countsFor: 'gateway', atLimit: DEVELOPER_NOTE_STORAGE_LIMIT_NEVER_REACHED },
  gateways: { countsFor: 'gateway', atLimit: DEVELOPER_NOTE_STORAGE_LIMIT_NEVER_REACHED },
  /** The mailboxes: one row for each account that is connected, has published keys, or for which messages are waiting. */
  people: { countsFor: 'owner', most: 1, atLimit: 'it goes with the last envelope to somebody who never was here' },
  present: { countsFor: 'owner', most: 1, atLimit: 'it goes with the connection' },
  /** By how much the space that each account uses has changed. Every few seconds, these changes are added to the table `text_usage`. */
  text_changes: { countsFor: 'sender', atLimit: DEVELOPER_NOTE_MESSAGE_REFUSED_AT_STORAGE_LIMIT },
  /**
   * The contents of files and backups in PostgreSQL. A single gateway with SQLite stores them in the folders `blobs/` and `backups/`
   * instead.
   */
  contents: { countsFor: 'owner', atLimit: DEVELOPER_NOTE_ENTRY_REFUSED_AT_STORAGE_LIMIT },
  pieces: { countsFor: 'owner', atLimit: DEVELOPER_NOTE_ENTRY_REFUSED_AT_STORAGE_LIMIT },

  // The following entries are folders in the gateway's data folder, and not tables.
  'blobs/': { countsFor: 'owner', atLimit: 'see `files`' },
  /** A backup needs two inodes, one for its folder and one for its file. */
  'backups/': {
    countsFor: 'owner',
    bytes: 2 * DISK_BYTES_EQUIVALENT_TO_ONE_INODE,
    most: 3,
    atLimit: 'the oldest backup of the account goes',
  },
  /** Uploads of which only a part has arrived. When the gateway starts, it empties this folder. */
  'unfinished/': { countsFor: 'owner', atLimit: DEVELOPER_NOTE_ENTRY_REFUSED_AT_STORAGE_LIMIT },
} as const satisfies Record<string, StoredLimit>;
