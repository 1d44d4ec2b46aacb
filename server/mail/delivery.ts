/**
 * Sends envelopes from the mailbox to connected people. A connection first gets the waiting envelopes, page by page, then new ones at once.
 * An envelope leaves the mailbox when the app confirms that it is saved. Until then it is sent again on the next connection, under the same
 * id. If the app stops responding, its user is woken by a push.
 *
 * Accounts cost nothing, so strangers could send more than a connection carries, and messages of friends would wait behind that for
 * minutes. So whatever is too much for the connection waits in the mailbox (`sendWindow`), and envelopes of friends are sent first.
 */
import type { Did } from '../../src/foundation/records';
import type { Alerts } from '../alerts';
import type { Chores } from '../chores';
import { type Clock, wasDoubted } from '../clock';
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';
import { createRounds } from '../rounds';
import { MAX_BYTES_SENT_PER_ROUND, type Sockets } from '../sockets';
import type { Sources } from '../sources';
import { type Delivered, deliveryId, type Mailbox, type MailboxItem } from './mailbox';
import { createSendWindow } from './sendWindow';
import { createWatches } from './watches';

/**
 * The state of a connection. `live`: everything was sent, and new envelopes are sent at once. `behind`: the mailbox has more to send.
 * `reading`: a page of envelopes is being read from the database. `waiting`: this connection waits for its turn, because much was sent to
 * others in this round of the event loop.
 */
type Stage = 'live' | 'reading' | 'waiting' | 'behind';

type Flow = {
  connection: Connection;
  /** All envelopes up to this number were sent on this connection. */
  sent: number;
  /** All envelopes from friends up to this number were sent on this connection. */
  sentOfFriends: number;
  stage: Stage;
  /** True if the page of envelopes that is being read is outdated, because the mailbox has to be read again from its beginning. */
  isPageStale: boolean;
  /** The number of the newest envelope that came while the mailbox was being read. 0 if there is none. */
  newestWhileReading: number;
  /** Callbacks that run when the page of envelopes that is being read from the database was sent. */
  whenRead: (() => void)[];
  sendWindow: ReturnType<typeof createSendWindow>;
  /** True if more envelopes are waiting than the connection can carry. */
  isHeldUp: boolean;
  /** True if some of the waiting envelopes may be from friends. */
  mayHaveFriends: boolean;
  /** True if a search for envelopes from friends is about to begin. */
  isCollecting: boolean;
  /** Envelopes that were sent and are not confirmed yet: delivery ids with the numbers of the envelopes. */
  unconfirmed: Map<string, number>;
  /** Delivery ids that the app confirmed before they were sent again on this connection. */
  confirmedEarly: Set<string>;
  /** The size of `unconfirmed` and `confirmedEarly` together when their memory was last counted. */
  countedIds: number;
  /** When the app last showed that it is running. */
  heardAt: number;
  /** When the browser last answered a ping. Browsers also do so for a page that is frozen or closing. */
  answeredAt: number;
};
/**
 * While a connection is overloaded, the gateway collects new envelopes for this long before it asks the database which of them are from
 * friends.
 */
const FRIENDS_SEARCH_DELAY_MS = 50;
/** Envelopes of friends may exceed the limit of a connection by this much, because strangers may have used it up. */
const EXTRA_BYTES_FOR_FRIENDS = 1_000_000;
/** Envelopes up to this size need not wait while much is being sent to others, because they cost little. */
const MAX_SHORT_ENVELOPE_BYTES = 4_096;
/** The gateway never creates longer delivery ids, so it ignores longer ones that a client sends. */
const MAX_DELIVERY_ID_LENGTH = 100;
/** What one delivery id takes in memory. */
const MEMORY_PER_DELIVERY_ID_BYTES = 200;
/**
 * Whether an envelope may be a reaction or a similar signal to a group. It may be about a message of another member whose envelopes are
 * still waiting, so it must not be sent before them.
 */
const mayReferToOthers = ({ envelope }: MailboxItem) =>
  envelope.includes('"type":"GROUP_FANOUT"') && envelope.includes('"notify":false');
type Deps = {
  mailbox: Mailbox;
  alerts: Pick<Alerts, 'absent'>;
  chores: Chores;
  clock: Pick<Clock, 'elapsed' | 'earliest'>;
  sources: Pick<Sources, 'surroundingsOf'>;
  sockets(): Sockets;
  report(event: string, error: unknown): void;
};

export function createDelivery({ mailbox, alerts, chores, clock, sources, sockets, report }: Deps) {
  const { elapsed } = clock;
  const flows = new Map<Connection, Flow>();
  const { watch, forget } = createWatches({ mailbox, alerts, chores, clock, readersAt });

  /** All connections of this person. */
  function readersAt(did: Did) {
    const theirs = [...sockets().of(did)].flatMap((connection) => flows.get(connection) ?? []);
    return theirs.map((flow) => {
      const { heardAt, answeredAt } = flow;
      return { heardAt, answeredAt, sendPing: () => sendPing(flow) };
    });
  }

  const nextRound = createRounds();
  /** Bytes that were sent in this round of the event loop. */
  let sentNow = 0;
  function countSent(bytes: number) {
    if (!sentNow)
      setImmediate(() => {
        sentNow = 0;
      });
    sentNow += bytes;
  }

  function settle({ connection: { did }, unconfirmed }: Flow, deliveries: readonly Delivered[]) {
    for (const [id] of deliveries) unconfirmed.delete(id);
    forget(did, deliveries);
    mailbox.settle(did, deliveries);
  }

  function settleConfirmed(flow: Flow, ids: readonly unknown[]) {
    const deliveries: Delivered[] = [];
    for (const id of ids) {
      if (typeof id !== 'string' || id.length > MAX_DELIVERY_ID_LENGTH) continue;
      const n = flow.unconfirmed.get(id);
      if (n !== undefined) deliveries.push([id, n]);
      else if (flow.stage !== 'live' && flow.confirmedEarly.size < memoryLimits.namedEarly.most)
        flow.confirmedEarly.add(id);
    }
    settle(flow, deliveries);
  }

  function send(flow: Flow, item: MailboxItem, n = item.n) {
    const { did } = flow.connection;
    const id = deliveryId(item, did);
    // The envelope was read from the mailbox a second time, and is already on its way.
    if (flow.unconfirmed.get(id) === n) return;
    if (item.expiresAt <= clock.earliest() || flow.confirmedEarly.delete(id)) return settle(flow, [[id, n]]);
    if (flow.unconfirmed.size >= memoryLimits.openDeliveries.most)
      flow.unconfirmed.delete(flow.unconfirmed.keys().next().value!);
    flow.unconfirmed.set(id, n);
    const doubt = wasDoubted(item.acceptedAt) ? ',"is_doubted":true' : '';
    flow.connection.sendText(
      `{"event":"INCOMING_MESSAGE","data":{"envelope":${item.envelope},"relayed_at":${item.acceptedAt},"delivery_id":"${id}"${doubt}}}`,
    );
    countSent(item.envelope.length);
    if (flow.sendWindow.add(item.envelope.length)) sendPing(flow);
  }

  function sendPing(flow: Flow) {
    flow.sendWindow.sendPing(() => {
      flow.answeredAt = elapsed();
      if (flow.stage === 'live') return;
      flow.heardAt = elapsed();
      sendOn(flow);
    });
  }

  /** Sends the next waiting envelopes as soon as the connection can take them. */
  function sendOn(flow: Flow) {
    const { connection, sendWindow } = flow;
    if (flow.stage !== 'behind' || !flows.has(connection)) return;
    const isFull = sendWindow.isFull();
    if (isFull) {
      sendPing(flow);
      if (!flow.isHeldUp) flow.mayHaveFriends = true;
      flow.isHeldUp = true;
    }
    const fromFriends = flow.mayHaveFriends && !sendWindow.isFull(EXTRA_BYTES_FOR_FRIENDS);
    if (isFull && !fromFriends) return;
    if (sentNow < MAX_BYTES_SENT_PER_ROUND || mailbox.readsInPieces) return readPage(flow, fromFriends);
    flow.stage = 'waiting';
    nextRound(sources.surroundingsOf(connection.did))
      .then(() => {
        flow.stage = 'behind';
        sendOn(flow);
      })
      .catch((error) => report('mail could not be sent', error));
  }

  function readPage(flow: Flow, fromFriends: boolean) {
    const { connection, sendWindow } = flow;
    flow.stage = 'reading';
    if (fromFriends) flow.mayHaveFriends = false;
    else flow.newestWhileReading = 0;
    mailbox.after(
      connection.did,
      fromFriends ? Math.max(flow.sent, flow.sentOfFriends) : flow.sent,
      (page, last) => {
        flow.stage = 'behind';
        if (!flows.has(connection)) return;
        if (flow.isPageStale) {
          flow.isPageStale = false;
          resetPosition(flow);
          return readPage(flow, false);
        }
        if (fromFriends) takeFriends(flow, page, last);
        else takePage(flow, page, last);
        if (flow.whenRead.length) for (const run of flow.whenRead.splice(0)) run();
      },
      { fromFriends, mostBytes: fromFriends ? undefined : sendWindow.room() },
    );
  }

  function takePage(flow: Flow, page: MailboxItem[], last?: number) {
    const { connection } = flow;
    for (const item of page) {
      flow.sent = item.n;
      send(flow, item);
      if (item.wake) watch(connection.did, item.n, item.wake);
    }
    if (last === undefined) return connection.next(() => sendOn(flow));
    flow.sent = Math.max(flow.sent, last);
    flow.stage = 'live';
    flow.isHeldUp = false;
    flow.mayHaveFriends = false;
    flow.confirmedEarly.clear();
    if (flow.newestWhileReading > flow.sent) fallBehind(flow);
  }

  /**
   * Sends a page of envelopes from friends before all others. Later, these envelopes are read again together with the others, and skipped.
   */
  function takeFriends(flow: Flow, page: MailboxItem[], last?: number) {
    const { connection } = flow;
    for (const item of page) {
      flow.sentOfFriends = item.n;
      if (mayReferToOthers(item)) continue;
      send(flow, item);
      if (item.wake) watch(connection.did, item.n, item.wake);
    }
    if (last === undefined) flow.mayHaveFriends = true;
    else flow.sentOfFriends = Math.max(flow.sentOfFriends, last);
    connection.next(() => sendOn(flow));
  }

  /** Notes that this envelope still has to be read from the mailbox. */
  function noteWaiting(flow: Flow, n: number) {
    flow.newestWhileReading = Math.max(flow.newestWhileReading, n);
    if (!flow.isHeldUp) return;
    flow.mayHaveFriends = true;
    if (flow.isCollecting) return;
    flow.isCollecting = true;
    setTimeout(() => {
      flow.isCollecting = false;
      sendOn(flow);
    }, FRIENDS_SEARCH_DELAY_MS);
  }

  function fallBehind(flow: Flow) {
    flow.stage = 'behind';
    sendOn(flow);
  }

  function resetPosition(flow: Flow) {
    flow.sent = 0;
    flow.sentOfFriends = 0;
    flow.mayHaveFriends = flow.isHeldUp;
  }
  /**
   * Reads the mailbox from its beginning, because a crash of the database may have reset the numbers of envelopes. New envelopes may then
   * have numbers that were already sent.
   */
  function readFromBeginning(flow: Flow) {
    if (flow.stage === 'reading') flow.isPageStale = true;
    else resetPosition(flow);
  }

  mailbox.onNews((recipient, n, isUnsure) => {
    for (const connection of sockets().of(recipient)) {
      const flow = flows.get(connection);
      if (!flow) continue;
      if (isUnsure) readFromBeginning(flow);
      if (n <= flow.sent) continue;
      noteWaiting(flow, n);
      if (flow.stage === 'live') fallBehind(flow);
    }
  });

  chores.every(1_000, () => {
    for (const flow of flows.values()) {
      const ids = flow.unconfirmed.size + flow.confirmedEarly.size;
      if (ids === flow.countedIds) continue;
      flow.countedIds = ids;
      flow.connection.weigh(ids * MEMORY_PER_DELIVERY_ID_BYTES);
    }
  });

  return {
    begin(connection: Connection) {
      const flow: Flow = {
        connection,
        sent: 0,
        sentOfFriends: 0,
        stage: 'behind',
        isPageStale: false,
        newestWhileReading: 0,
        whenRead: [],
        sendWindow: createSendWindow(connection, elapsed),
        isHeldUp: false,
        mayHaveFriends: false,
        isCollecting: false,
        unconfirmed: new Map(),
        confirmedEarly: new Set(),
        countedIds: 0,
        heardAt: elapsed(),
        answeredAt: 0,
      };
      flows.set(connection, flow);
      sendOn(flow);
    },
    end(connection: Connection) {
      flows.delete(connection);
      mailbox.left(connection.did);
    },

    /** Sends a new envelope to each connection that has received everything before it. The others will read it from the mailbox. */
    deliver(item: MailboxItem, recipient: Did, n: number) {
      for (const connection of sockets().of(recipient)) {
        const flow = flows.get(connection);
        if (!flow) continue;
        if (flow.stage !== 'live') {
          noteWaiting(flow, n);
          continue;
        }
        if (n <= flow.sent) continue;
        const isTooMuch = sentNow >= MAX_BYTES_SENT_PER_ROUND && item.envelope.length > MAX_SHORT_ENVELOPE_BYTES;
        if (isTooMuch || flow.sendWindow.isFull() || !mailbox.isNext(flow.sent, n)) {
          fallBehind(flow);
          continue;
        }
        flow.sent = n;
        send(flow, item, n);
      }
    },
    watch,

    /** Runs the callback after the page of envelopes that is being read from the database was sent, or now if none is being read. */
    whenRead(connection: Connection, run: () => void) {
      const flow = flows.get(connection);
      if (flow?.stage === 'reading') flow.whenRead.push(run);
      else run();
    },

    /** Handles a heartbeat, which lists the deliveries that the app has saved. */
    heard(connection: Connection, saved: unknown) {
      const flow = flows.get(connection);
      if (!flow) return;
      flow.heardAt = elapsed();
      if (Array.isArray(saved)) settleConfirmed(flow, saved);
    },
  };
}
export type Delivery = ReturnType<typeof createDelivery>;
