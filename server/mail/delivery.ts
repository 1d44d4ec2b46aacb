/**
 * Sends envelopes from the mailbox to connected people. A new connection first gets the waiting envelopes, page by page, and from then on
 * each new envelope as soon as it arrives. An envelope is deleted from the mailbox when the app confirms that it has saved it. Until then,
 * it is sent again on the next connection, with the same delivery id. If the app stops responding, its user is woken by a push
 * notification. Accounts cost nothing, so strangers could send more than a connection can carry, and messages of friends would wait for
 * minutes. Therefore only as much is sent as the connection can carry (`sendWindow`), the rest waits in the mailbox, and envelopes of
 * friends are sent first.
 */
import type { Did } from '../../src/foundation/records';
import type { Alerts } from '../alerts';
import type { Chores } from '../chores';
import { type Clock, wasDoubted } from '../clock';
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';
import { createRounds } from '../rounds';
import { MAX_BYTES_SENT_PER_EVENT_LOOP_ROUND, type Sockets } from '../sockets';
import type { Sources } from '../sources';
import { type Delivered, deliveryId, type Mailbox, type MailboxItem } from './mailbox';
import { createSendWindow } from './sendWindow';
import { createWatches } from './watches';

/**
 * What a connection is doing. `live`: all waiting envelopes were sent, and new ones are sent as soon as they arrive. `behind`: more
 * envelopes wait in the mailbox. `reading`: the next page of envelopes is being read from the database. `waiting`: the connection waits for
 * its turn, because much was sent to other people in this round of the event loop.
 */
type Stage = 'live' | 'reading' | 'waiting' | 'behind';

type Flow = {
  connection: Connection;
  /** All envelopes in the mailbox up to this number were already sent on this connection. */
  sent: number;
  /** All envelopes from friends up to this number were already sent on this connection, before older ones of strangers. */
  sentOfFriends: number;
  stage: Stage;
  /** True if the page of envelopes that is being read must not be sent, because the mailbox has to be read again from its beginning. */
  isPageStale: boolean;
  /** The number of the newest envelope that arrived while older ones were still waiting. 0 if there is none. */
  newestWhileReading: number;
  /** Callbacks that run when the page of envelopes that is now being read from the database has also been sent. */
  whenRead: (() => void)[];
  sendWindow: ReturnType<typeof createSendWindow>;
  /** True if envelopes wait in the mailbox because the connection is too slow for all of them. */
  isHeldUp: boolean;
  /** True if envelopes from friends may be among those that are still waiting. */
  mayHaveFriends: boolean;
  /** True if new envelopes are being collected, before the gateway asks the database which of them are from friends. */
  isCollecting: boolean;
  /**
   * The envelopes that were sent, but that the app has not confirmed as saved yet. The keys are delivery ids, and the values are the
   * numbers of the envelopes in the mailbox.
   */
  unconfirmed: Map<string, number>;
  /**
   * Delivery ids that the app has confirmed, although the envelopes were not sent on this connection. The app got them on an earlier one,
   * so they are not sent again.
   */
  confirmedEarly: Set<string>;
  /** How many ids were in `unconfirmed` and `confirmedEarly` together when the gateway last calculated how much memory they use. */
  countedIds: number;
  /** When the app last sent a heartbeat. While older envelopes are still being sent to it, an answered ping counts, too. */
  heardAt: number;
  /**
   * When the browser last answered a ping. This does not prove that the app is running, because browsers also answer for a page that is
   * frozen or closing.
   */
  answeredAt: number;
};
/**
 * While a connection is overloaded, the gateway collects new envelopes for this long before it asks the database which of them are from
 * friends.
 */
const COLLECT_ENVELOPES_BEFORE_FRIENDSHIP_CHECK_IF_OVERLOADED_MS = 50;
/**
 * Envelopes of friends are still sent when this many more bytes are on their way to the client than usually allowed. Otherwise a flood from
 * strangers would delay them.
 */
const EXTRA_BYTES_IN_FLIGHT_FOR_FRIENDS_ENVELOPES = 1_000_000;
/**
 * When the gateway has already sent very much in this round of the event loop, envelopes up to this size are sent anyway, because they cost
 * little. Larger ones wait.
 */
const MAX_ENVELOPE_BYTES_SENT_DESPITE_EVENT_LOOP_LIMIT = 4_096;
/** The delivery ids that the gateway creates are shorter than this. If a client confirms a longer one, it is ignored. */
const IGNORE_CONFIRMED_DELIVERY_IDS_LONGER_THAN = 100;
/** How much memory one delivery id uses. */
const ESTIMATED_MEMORY_PER_DELIVERY_ID_BYTES = 200;
/**
 * Whether an envelope may be a reaction or a similar signal to a group. A reaction may belong to a message of another member that is still
 * waiting. So it must not be sent before the other envelopes, even if its sender is a friend.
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

  /** Returns for each connection of this person when its app and its browser last responded. */
  function readersAt(did: Did) {
    const theirs = [...sockets().of(did)].flatMap((connection) => flows.get(connection) ?? []);
    return theirs.map((flow) => {
      const { heardAt, answeredAt } = flow;
      return { heardAt, answeredAt, sendPing: () => sendPing(flow) };
    });
  }

  const nextRound = createRounds();
  /** How many bytes were sent to all people in this round of the event loop. */
  let sentNow = 0;
  function countSent(bytes: number) {
    if (!sentNow)
      setImmediate(() => {
        sentNow = 0;
      });
    sentNow += bytes;
  }

  function removeFromMailbox({ connection: { did }, unconfirmed }: Flow, deliveries: readonly Delivered[]) {
    for (const [id] of deliveries) unconfirmed.delete(id);
    forget(did, deliveries);
    mailbox.removeEnvelopes(did, deliveries);
  }

  function removeConfirmed(flow: Flow, ids: readonly unknown[]) {
    const deliveries: Delivered[] = [];
    for (const id of ids) {
      if (typeof id !== 'string' || id.length > IGNORE_CONFIRMED_DELIVERY_IDS_LONGER_THAN) continue;
      const n = flow.unconfirmed.get(id);
      if (n !== undefined) deliveries.push([id, n]);
      else if (flow.stage !== 'live' && flow.confirmedEarly.size < memoryLimits.namedEarly.most)
        flow.confirmedEarly.add(id);
    }
    removeFromMailbox(flow, deliveries);
  }

  function send(flow: Flow, item: MailboxItem, n = item.n) {
    const { did } = flow.connection;
    const id = deliveryId(item, did);
    // This envelope was already sent on this connection, and has been read from the mailbox a second time. So it is not sent again.
    if (flow.unconfirmed.get(id) === n) return;
    if (item.expiresAt <= clock.earliest() || flow.confirmedEarly.delete(id)) return removeFromMailbox(flow, [[id, n]]);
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

  /** Sends more of the waiting envelopes, if the connection can carry them now. */
  function sendOn(flow: Flow) {
    const { connection, sendWindow } = flow;
    if (flow.stage !== 'behind' || !flows.has(connection)) return;
    const isFull = sendWindow.isFull();
    if (isFull) {
      sendPing(flow);
      if (!flow.isHeldUp) flow.mayHaveFriends = true;
      flow.isHeldUp = true;
    }
    const fromFriends = flow.mayHaveFriends && !sendWindow.isFull(EXTRA_BYTES_IN_FLIGHT_FOR_FRIENDS_ENVELOPES);
    if (isFull && !fromFriends) return;
    if (sentNow < MAX_BYTES_SENT_PER_EVENT_LOOP_ROUND || mailbox.readsInPieces) return readPage(flow, fromFriends);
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
        if (fromFriends) sendPageOfFriends(flow, page, last);
        else sendPage(flow, page, last);
        if (flow.whenRead.length) for (const run of flow.whenRead.splice(0)) run();
      },
      { fromFriends, mostBytes: fromFriends ? undefined : sendWindow.room() },
    );
  }

  function sendPage(flow: Flow, page: MailboxItem[], last?: number) {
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
   * Sends a page of envelopes from friends before the older envelopes of strangers. Later, all envelopes are read in their order, and those
   * that were already sent are skipped.
   */
  function sendPageOfFriends(flow: Flow, page: MailboxItem[], last?: number) {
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

  /**
   * Call this when a new envelope has arrived for a connection on which older ones still have to be sent. The new one is read from the
   * mailbox after them.
   */
  function noteWaiting(flow: Flow, n: number) {
    flow.newestWhileReading = Math.max(flow.newestWhileReading, n);
    if (!flow.isHeldUp) return;
    flow.mayHaveFriends = true;
    if (flow.isCollecting) return;
    flow.isCollecting = true;
    setTimeout(() => {
      flow.isCollecting = false;
      sendOn(flow);
    }, COLLECT_ENVELOPES_BEFORE_FRIENDSHIP_CHECK_IF_OVERLOADED_MS);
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
   * Makes the gateway read the mailbox again from its beginning. This is needed after a crash of the database, because new envelopes may
   * then get numbers of envelopes that were already sent.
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
      flow.connection.weigh(ids * ESTIMATED_MEMORY_PER_DELIVERY_ID_BYTES);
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

    /**
     * Sends a new envelope on each connection that has already got all earlier ones and can carry more now. All other connections get it
     * later, when it is read from the mailbox.
     */
    sendToConnected(item: MailboxItem, recipient: Did, n: number) {
      for (const connection of sockets().of(recipient)) {
        const flow = flows.get(connection);
        if (!flow) continue;
        if (flow.stage !== 'live') {
          noteWaiting(flow, n);
          continue;
        }
        if (n <= flow.sent) continue;
        const isTooMuch =
          sentNow >= MAX_BYTES_SENT_PER_EVENT_LOOP_ROUND &&
          item.envelope.length > MAX_ENVELOPE_BYTES_SENT_DESPITE_EVENT_LOOP_LIMIT;
        if (isTooMuch || flow.sendWindow.isFull() || !mailbox.isNext(flow.sent, n)) {
          fallBehind(flow);
          continue;
        }
        flow.sent = n;
        send(flow, item, n);
      }
    },
    watch,

    /** If a page of envelopes is being read from the database, runs the callback after this page was sent. Otherwise runs it now. */
    whenRead(connection: Connection, run: () => void) {
      const flow = flows.get(connection);
      if (flow?.stage === 'reading') flow.whenRead.push(run);
      else run();
    },

    /** Handles a heartbeat of the app. `saved` lists the ids of deliveries that the app has saved. */
    heard(connection: Connection, saved: unknown) {
      const flow = flows.get(connection);
      if (!flow) return;
      flow.heardAt = elapsed();
      if (Array.isArray(saved)) removeConfirmed(flow, saved);
    },
  };
}
export type Delivery = ReturnType<typeof createDelivery>;
