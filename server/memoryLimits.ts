/**
 * Limits for every queue and list in memory that clients can fill: for whom its entries count, how many there may be, and what happens when
 * the limit is reached. The limits for stored data are in `storedLimits`.
 */
const MB = 1024 * 1024;

type MemoryLimit = {
  countsFor: 'account' | 'address' | 'connection' | 'everybody';
  /**
   * How much of a queue or list one account, address or connection may fill; `countsFor` says which of these. `most`: how many entries.
   * `bytes`: how many bytes.
   */
  most?: number;
  bytes?: number;
  /** How much of a queue or list everybody together may fill. `mostOfAll`: how many entries. `bytesOfAll`: how many bytes. */
  mostOfAll?: number;
  bytesOfAll?: number;
  atLimit: string;
};

export const memoryLimits = {
  /**
   * Frames and requests that are still arriving or being handled, and what the gateway keeps for each client, see `createIntake`. The
   * largest frame has 2 MB.
   */
  incoming: {
    countsFor: 'address',
    bytes: 32 * MB,
    bytesOfAll: 128 * MB,
    atLimit: 'the longest one of the address that has the most is cut',
  },
  /** Frames that clients have sent, and that wait until the gateway handles them. */
  frames: { countsFor: 'connection', most: 1_000, atLimit: 'nothing more is read from the connection for a while' },
  /** Unfinished frames of clients: the database still works on them. */
  undone: { countsFor: 'address', most: 2_500, atLimit: 'the other frames of the address wait' },
  uploads: { countsFor: 'connection', most: 10, atLimit: 'the upload is refused, and the app tries again' },
  /** Frames that were sent to a client but are still in the gateway's memory, because the client does not receive them fast enough. */
  unsentFrames: {
    countsFor: 'connection',
    bytes: 16 * MB,
    bytesOfAll: 256 * MB,
    atLimit: 'the connection is cut, or those of the network that has the most',
  },
  unsentAnswers: { countsFor: 'address', bytes: 64 * MB, atLimit: 'further requests are refused' },

  /** Envelopes that were sent, and are probably still on their way to the app. */
  mailUnderWay: { countsFor: 'connection', bytes: 4 * MB, atLimit: 'the rest waits in the mailbox' },
  /** Delivery ids of envelopes that were sent, but that the app has not confirmed as saved yet. */
  openDeliveries: {
    countsFor: 'connection',
    most: 20_000,
    atLimit: 'the oldest are forgotten: these envelopes stay in the mailbox, and are sent again on the next connection',
  },
  /**
   * Delivery ids that the app has confirmed, although the gateway has not sent the envelopes on this connection. The app got them on an
   * earlier one.
   */
  namedEarly: { countsFor: 'connection', most: 5_000, atLimit: 'the others are sent again, and the app drops them' },

  /** Envelopes that were sent to connected people. If a person's app does not confirm them in time, the person gets a push notification. */
  watchedLetters: { countsFor: 'account', most: 1_000, atLimit: 'nobody is woken for the others' },

  /** Phones to which a push notification about a message is being sent. One message may wake 250 people with ten phones each. */
  phones: { countsFor: 'address', most: 5_000, atLimit: 'further phones are not woken for envelopes from there' },
  pushes: {
    countsFor: 'account',
    most: 200,
    mostOfAll: 20_000,
    atLimit: 'the last one of the lowest rank is dropped; when there are too many in all, each person has a tenth',
  },
  pushHosts: { countsFor: 'everybody', mostOfAll: 10_000, atLimit: 'the one that was used longest ago is forgotten' },
  /**
   * Envelopes that were accepted within a day, by which the gateway recognises duplicates. There is an entry of 25 bytes for each
   * recipient. A busy group of 200 people has eight million entries.
   */
  acceptedLetters: {
    countsFor: 'address',
    most: 2 ** 20,
    mostOfAll: 2 ** 23,
    atLimit: 'the oldest of that address go, or of the one that has the most',
  },
  /** Messages whose recipients still have to be woken by a push notification. */
  unwoken: { countsFor: 'everybody', mostOfAll: 5_000, atLimit: 'senders wait for the answer to their envelopes' },
  /** For each recipient who is offline, the senders who were told so. The gateway tells each sender only once. */
  toldAway: { countsFor: 'everybody', mostOfAll: 500_000, atLimit: 'all are forgotten, and senders hear of it again' },

  /** How many changes each member has made lately in each group. The setting `HALVEX_GROUP_CHANGES` says how many are allowed. */
  groupChanges: {
    countsFor: 'account',
    mostOfAll: 100_000,
    atLimit: 'those are forgotten who changed a group longest ago, and may change as much again',
  },

  meetings: { countsFor: 'connection', most: 8, atLimit: 'the oldest is forgotten' },
  /** People with the presence mode "fuzzy" who have come online. Others see this only after a random delay of up to an hour. */
  arrivals: { countsFor: 'everybody', mostOfAll: 100_000, atLimit: 'friends see at once that somebody has come' },
} as const satisfies Record<string, MemoryLimit>;
