/**
 * Every queue and list in memory that somebody can fill: for whom its entries count, how much there may be, and what happens then. What is
 * stored stands in `storedLimits`.
 */
const MB = 1024 * 1024;

type MemoryLimit = {
  countsFor: 'account' | 'address' | 'connection' | 'everybody';
  /** Entries, or bytes, of the one for whom they count. */
  most?: number;
  bytes?: number;
  /** Of all together. */
  mostOfAll?: number;
  bytesOfAll?: number;
  atLimit: string;
};

export const memoryLimits = {
  /** Frames and requests that have not arrived completely. The largest upload is 2 MB. */
  incoming: {
    countsFor: 'address',
    bytes: 32 * MB,
    bytesOfAll: 128 * MB,
    atLimit: 'the longest one of the address that has the most is cut',
  },
  /** Frames that wait for their turn. */
  frames: { countsFor: 'connection', most: 1_000, atLimit: 'nothing more is read from the connection for a while' },
  /** Frames on which the database still works. */
  undone: { countsFor: 'address', most: 2_500, atLimit: 'the other frames of the address wait' },
  uploads: { countsFor: 'connection', most: 10, atLimit: 'the upload is refused, and the app tries again' },
  /** What was sent and is still in memory, since the other side takes nothing. */
  unsentFrames: {
    countsFor: 'connection',
    bytes: 16 * MB,
    bytesOfAll: 256 * MB,
    atLimit: 'the connection is cut, or those of the network that has the most',
  },
  unsentAnswers: { countsFor: 'address', bytes: 64 * MB, atLimit: 'further requests are refused' },

  /** Mail that was sent and has not reached the app. */
  mailUnderWay: { countsFor: 'connection', bytes: 4 * MB, atLimit: 'the rest waits in the mailbox' },
  /** Ids of letters that were sent and that the app has not named as saved. */
  openDeliveries: {
    countsFor: 'connection',
    most: 20_000,
    atLimit: 'the oldest are forgotten: these letters stay in the mailbox, and are sent again on the next connection',
  },
  /** Ids that the app names as saved before the letters were sent on this connection. */
  namedEarly: { countsFor: 'connection', most: 5_000, atLimit: 'the others are sent again, and the app drops them' },

  /** Letters whose reader is woken if no app takes them. */
  watchedLetters: { countsFor: 'account', most: 1_000, atLimit: 'nobody is woken for the others' },

  /** Phones that are just being woken for a letter. One letter may be for 250 people with ten phones each. */
  phones: { countsFor: 'address', most: 5_000, atLimit: 'further phones are not woken for letters from there' },
  pushes: {
    countsFor: 'account',
    most: 200,
    mostOfAll: 20_000,
    atLimit: 'the last one of the lowest rank is dropped; when there are too many in all, each person has a tenth',
  },
  pushHosts: { countsFor: 'everybody', mostOfAll: 10_000, atLimit: 'the one that was used longest ago is forgotten' },
  /** Readers of letters that were accepted within a day: 28 bytes for each. A busy group of 200 has eight million. */
  acceptedLetters: {
    countsFor: 'address',
    most: 2 ** 20,
    mostOfAll: 2 ** 23,
    atLimit: 'the oldest of that address go, or of the one that has the most',
  },
  /** People who are about to be woken. */
  unwoken: { countsFor: 'everybody', mostOfAll: 5_000, atLimit: 'senders wait for the answer to their letters' },
  /** Who has heard that somebody is away. */
  toldAway: { countsFor: 'everybody', mostOfAll: 500_000, atLimit: 'all are forgotten, and senders hear of it again' },

  /** Changes that a member has made in a group lately. `HALVEX_GROUP_CHANGES` says how many there may be. */
  groupChanges: {
    countsFor: 'account',
    mostOfAll: 100_000,
    atLimit: 'those are forgotten who changed a group longest ago, and may change as much again',
  },

  meetings: { countsFor: 'connection', most: 8, atLimit: 'the oldest is forgotten' },
  /** People who show themselves only roughly and have come within the last hour. */
  arrivals: { countsFor: 'everybody', mostOfAll: 100_000, atLimit: 'friends see at once that somebody has come' },
} as const satisfies Record<string, MemoryLimit>;
