/**
 * Everything that the gateway stores, by table and folder: for whom it counts, how much one account may have, and what happens beyond that.
 *
 *
 * Accounts are free, so everything that counts for an account also counts for its network address (`sources`). The log names an address
 * that has filled its share of the disk.
 */

type StoredLimit = {
  /** Whose limit an entry uses up. `gateway`: clients cannot make the table grow. */
  countsFor: 'owner' | 'sender' | 'address of the sender' | 'gateway';
  /** The bytes that one entry uses on the disk besides its content, including indexes. */
  bytes?: number;
  /** The most entries of one account or, where only addresses count, of one address. */
  most?: number;
  atLimit: string;
};

/** An ext4 disk has one inode for each 16 kB, and small files use up the inodes before the bytes. */
const INODE_BYTES = 16_384;
const LIMIT_NEVER_REACHED = 'nothing: it has a few entries';
const REFUSED = 'it is refused, and the app says so';
const MESSAGE_REFUSED = 'the letter is refused, and its sender sees that it failed';

export const storedLimits = {
  secrets: { countsFor: 'gateway', atLimit: LIMIT_NEVER_REACHED },

  /** Each recipient counts as `DISK_BYTES_PER_READER` in addition to the text. */
  letters: { countsFor: 'sender', atLimit: MESSAGE_REFUSED },
  mail: { countsFor: 'sender', atLimit: MESSAGE_REFUSED },
  accepted: {
    countsFor: 'address of the sender',
    most: 1_000_000,
    atLimit:
      'the oldest of that address go: a letter that is sent again after them arrives twice, and the app drops it',
  },
  wakes: { countsFor: 'sender', bytes: 200, atLimit: 'further letters of the sender are refused' },
  ringing: { countsFor: 'sender', most: 500, atLimit: 'the call does not ring on a closed phone' },
  late_pushes: {
    countsFor: 'sender',
    bytes: 1_000,
    atLimit: 'the reader is not woken, and finds the letter when they open the app',
  },

  bundles: { countsFor: 'owner', bytes: 400, most: 1, atLimit: REFUSED },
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

  /** In addition to this limit, `groupBudgets` limits how often a member may change a group. Further changes wait in the member's app. */
  commits: { countsFor: 'sender', atLimit: 'the change of the group is refused, and the app says so' },
  /** Snapshots of group logs. They are made from the commits, and are never longer than these. */
  group_logs: { countsFor: 'sender', atLimit: 'the change of the group is refused, and the app says so' },

  /**
   * `most`: copies under handles that the owner has not registered. Each address can store a few copies without a login, which are deleted
   * after 30 days.
   */
  vault_copies: { countsFor: 'owner', bytes: 300, most: 20, atLimit: REFUSED },
  ended_passwords: { countsFor: 'owner', bytes: 150, most: 25, atLimit: 'the oldest go' },
  account_people: { countsFor: 'owner', bytes: 100, most: 1, atLimit: REFUSED },
  /** One entry for each network from which the owner of an account copy has logged in. */
  homes: {
    countsFor: 'owner',
    bytes: 100,
    atLimit: 'the owner may have to wait there while others guess at the password',
  },

  files: {
    countsFor: 'owner',
    bytes: INODE_BYTES,
    atLimit: 'files that nobody has asked for in 90 days go, then it is refused',
  },
  /** The sums that these limits need: one row for each account that has stored something. */
  file_room: { countsFor: 'owner', most: 1, atLimit: 'it goes with the last thing of the account' },
  text_usage: { countsFor: 'owner', most: 1, atLimit: 'it goes with the last thing of the account' },

  // The following tables only exist in PostgreSQL.
  version: { countsFor: 'gateway', atLimit: LIMIT_NEVER_REACHED },
  gateways: { countsFor: 'gateway', atLimit: LIMIT_NEVER_REACHED },
  /** One row for each account that is connected, has published keys, or has messages waiting. */
  people: { countsFor: 'owner', most: 1, atLimit: 'it goes with the last letter to somebody who never was here' },
  present: { countsFor: 'owner', most: 1, atLimit: 'it goes with the connection' },
  /** Changes of `text_usage`, which are added up every few seconds. */
  text_changes: { countsFor: 'sender', atLimit: MESSAGE_REFUSED },
  /** The content of files and backups. With SQLite, it is in folders instead. */
  contents: { countsFor: 'owner', atLimit: REFUSED },
  pieces: { countsFor: 'owner', atLimit: REFUSED },

  // The following entries are folders.
  'blobs/': { countsFor: 'owner', atLimit: 'see `files`' },
  /** `bytes`: a backup uses two inodes, one for its folder and one for its file. */
  'backups/': { countsFor: 'owner', bytes: 2 * INODE_BYTES, most: 3, atLimit: 'the oldest backup of the account goes' },
  /** Uploads that are still arriving. The gateway empties this folder when it starts. */
  'unfinished/': { countsFor: 'owner', atLimit: REFUSED },
} as const satisfies Record<string, StoredLimit>;
