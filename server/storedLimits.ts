/**
 * Everything that the gateway stores, by tables and folders: for whom it counts, how much of it one account may have, and what happens then.
 *
 * Accounts are free, so everything that counts for an account also counts for the address that it comes from (`sources`), and the log names that
 * address when its share of the disk is full.
 */

type StoredLimit = {
  /** `gateway`: nobody can make it grow. */
  countsFor: 'owner' | 'sender' | 'address of the sender' | 'gateway';
  /** What one entry takes on the disk besides its content, with its indexes. */
  bytes?: number;
  /** Entries of one account or, where only addresses count, of one address. */
  most?: number;
  atLimit: string;
};

/** An ext4 disk has an inode for each 16 kB, and tiny files use up the inodes before the bytes. */
const INODE_BYTES = 16_384;
const NOTHING = 'nothing: it has a few entries';
const REFUSED = 'it is refused, and the app says so';
const WITH_MAIL = 'the letter is refused, and its sender sees that it failed';

export const storedLimits = {
  secrets: { countsFor: 'gateway', atLimit: NOTHING },

  /** Each reader takes `ROOM_PER_READER` besides the text. */
  letters: { countsFor: 'sender', atLimit: WITH_MAIL },
  mail: { countsFor: 'sender', atLimit: WITH_MAIL },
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

  /** In each group a member also has the budget of `groupBudgets`: beyond it the change waits in their app. */
  commits: { countsFor: 'sender', atLimit: 'the change of the group is refused, and the app says so' },
  /** Made of the commits, and never longer than these. */
  group_logs: { countsFor: 'sender', atLimit: 'the change of the group is refused, and the app says so' },

  /** `most`: under handles that their owner has not registered. An address may file a few without a login, which go after 30 days. */
  vault_copies: { countsFor: 'owner', bytes: 300, most: 20, atLimit: REFUSED },
  ended_passwords: { countsFor: 'owner', bytes: 150, most: 25, atLimit: 'the oldest go' },
  account_people: { countsFor: 'owner', bytes: 100, most: 1, atLimit: REFUSED },
  /** One for each network in which the owner of a copy has logged in. */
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
  /** The sums for the limits themselves: a row for each account that has something here. */
  file_room: { countsFor: 'owner', most: 1, atLimit: 'it goes with the last thing of the account' },
  text_usage: { countsFor: 'owner', most: 1, atLimit: 'it goes with the last thing of the account' },

  // Only in PostgreSQL.
  version: { countsFor: 'gateway', atLimit: NOTHING },
  gateways: { countsFor: 'gateway', atLimit: NOTHING },
  /** One for each account that is connected, has keys here or has mail. */
  people: { countsFor: 'owner', most: 1, atLimit: 'it goes with the last letter to somebody who never was here' },
  present: { countsFor: 'owner', most: 1, atLimit: 'it goes with the connection' },
  /** Changes of `text_usage`, which are added up every few seconds. */
  text_changes: { countsFor: 'sender', atLimit: WITH_MAIL },
  /** Files and backups, which lie in folders where a gateway has SQLite. */
  contents: { countsFor: 'owner', atLimit: REFUSED },
  pieces: { countsFor: 'owner', atLimit: REFUSED },

  // Folders.
  'blobs/': { countsFor: 'owner', atLimit: 'see `files`' },
  /** `bytes`: the inodes of the folder and of the file. */
  'backups/': { countsFor: 'owner', bytes: 2 * INODE_BYTES, most: 3, atLimit: 'the oldest backup of the account goes' },
  /** Uploads that are still coming in: a gateway clears it when it starts. */
  'unfinished/': { countsFor: 'owner', atLimit: REFUSED },
} as const satisfies Record<string, StoredLimit>;
