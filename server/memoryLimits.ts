/**
 * Every queue and list in memory that clients can fill: for whom its entries count, how many there may be, and what happens beyond that.
 * For stored data see `storedLimits`.
 */
const MB = 1024 * 1024;

type MemoryLimit = {
  countsFor: 'account' | 'address' | 'connection' | 'everybody';
  /** The most entries or bytes of one account, address or connection, as `countsFor` says. */
  most?: number;
  bytes?: number;
  /** The most entries or bytes of all accounts, addresses or connections together. */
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
  /** Frames of clients that wait for their turn. */
  frames: { countsFor: 'connection', most: 1_000, atLimit: 'nothing more is read from the connection for a while' },
  /** Frames of clients on which the database still works. */
  undone: { countsFor: 'address', most: 2_500, atLimit: 'the other frames of the address wait' },
  uploads: { countsFor: 'connection', most: 10, atLimit: 'the upload is refused, and the app tries again' },
  /** Data that was sent but is still in memory, because the client does not receive it. */
  unsentFrames: {
    countsFor: 'connection',
    bytes: 16 * MB,
    bytesOfAll: 256 * MB,
    atLimit: 'the connection is cut, or those of the network that has the most',
  },
  unsentAnswers: { countsFor: 'address', bytes: 64 * MB, atLimit: 'further requests are refused' },

  /** Envelopes that were sent and have not reached the app yet. */
  mailUnderWay: { countsFor: 'connection', bytes: 4 * MB, atLimit: 'the rest waits in the mailbox' },
  /** Ids of envelopes that were sent, and that the app has not confirmed as stored. */
  openDeliveries: {
    countsFor: 'connection',
    most: 20_000,
    atLimit: 'the oldest are forgotten: these letters stay in the mailbox, and are sent again on the next connection',
  },
  /** Ids of envelopes that the app confirms as stored before the gateway has sent them on this connection. */
  namedEarly: { countsFor: 'connection', most: 5_000, atLimit: 'the others are sent again, and the app drops them' },

  /** Envelopes whose readers are woken if no app confirms them. */
  watchedLetters: { countsFor: 'account', most: 1_000, atLimit: 'nobody is woken for the others' },

  /** Phones to which a push about a message is on its way. One message may be for 250 people with ten phones each. */
  phones: { countsFor: 'address', most: 5_000, atLimit: 'further phones are not woken for letters from there' },
  pushes: {
    countsFor: 'account',
    most: 200,
    mostOfAll: 20_000,
    atLimit: 'the last one of the lowest rank is dropped; when there are too many in all, each person has a tenth',
  },
  pushHosts: { countsFor: 'everybody', mostOfAll: 10_000, atLimit: 'the one that was used longest ago is forgotten' },
  /**
   * Recipients of envelopes that were accepted within a day, for recognising duplicates: 28 bytes for each. A busy group of 200 has eight
   * million.
   */
  acceptedLetters: {
    countsFor: 'address',
    most: 2 ** 20,
    mostOfAll: 2 ** 23,
    atLimit: 'the oldest of that address go, or of the one that has the most',
  },
  /** People to whom a push is about to be sent. */
  unwoken: { countsFor: 'everybody', mostOfAll: 5_000, atLimit: 'senders wait for the answer to their letters' },
  /** Senders who were told that a recipient is away. */
  toldAway: { countsFor: 'everybody', mostOfAll: 500_000, atLimit: 'all are forgotten, and senders hear of it again' },

  /** Recent changes of each member in a group. `HALVEX_GROUP_CHANGES` sets how many are allowed. */
  groupChanges: {
    countsFor: 'account',
    mostOfAll: 100_000,
    atLimit: 'those are forgotten who changed a group longest ago, and may change as much again',
  },

  meetings: { countsFor: 'connection', most: 8, atLimit: 'the oldest is forgotten' },
  /** People who came online within the last hour, and whom others see only with a rough time. */
  arrivals: { countsFor: 'everybody', mostOfAll: 100_000, atLimit: 'friends see at once that somebody has come' },
} as const satisfies Record<string, MemoryLimit>;
