/**
 * Carries mail from the mailbox to connected people. A connection first gets what waited, page by page, then everything
 * live. A delivery leaves the mailbox when the client names it as saved; until then it is sent again on the next connection under
 * the same id, and counts as missed when the client falls silent.
 *
 * Accounts cost nothing, so strangers could send more than a line carries, and friends' messages would wait behind that for minutes. What
 * is too much for the line therefore waits in the mailbox (`linePace`), and friends' letters go ahead of it.
 */
import type { Did } from '../../src/foundation/records';
import type { Alerts } from '../alerts';
import type { Chores } from '../chores';
import { type Clock, wasDoubted } from '../clock';
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';
import { createRounds } from '../rounds';
import { MOST_SENT_NOW, type Sockets } from '../sockets';
import type { Sources } from '../sources';
import { createLinePace } from './linePace';
import { type Delivered, deliveryId, type Letter, type Mailbox } from './mailbox';
import { createWatches } from './watches';

/**
 * `live`: nothing older waits in the mailbox. `reading`: a page is on its way from the database, and `waiting` is who comes later because
 * others were sent much in this round. `behind` has still to take what was sent.
 */
type Stage = 'live' | 'reading' | 'waiting' | 'behind';

type Flow = {
  connection: Connection;
  /** Up to this letter, all were sent. */
  sent: number;
  /** Up to this one, those of friends were. */
  sentAhead: number;
  stage: Stage;
  /** What is being read does not count: all has to be read from the beginning. */
  isUnsure: boolean;
  /** Up to this number there is something to read. */
  due: number;
  /** Run when the page has been sent. */
  whenRead: (() => void)[];
  pace: ReturnType<typeof createLinePace>;
  /** There is more than the line carries. */
  isHeldUp: boolean;
  /** Meanwhile some of what waits may be from friends. */
  mayHaveFriends: boolean;
  /** Somebody will look for them in a moment. */
  isCollecting: boolean;
  /** Sent and not settled: delivery id and letter. */
  open: Map<string, number>;
  /** Named before they were sent again on this connection. */
  named: Set<string>;
  /** How many of both there were at the last look. */
  weighed: number;
  /** When the client last showed that it runs. */
  heardAt: number;
  /** When a ping was last answered. The browser does so for a page that is frozen or just closing, too. */
  answeredAt: number;
};
/** What comes while a line has too much is collected for so long before somebody asks which of it is from friends. */
const COLLECT_MS = 50;
/** For friends there is room where strangers have filled theirs. */
const ROOM_FOR_FRIENDS = 1_000_000;
/** Whatever others are sent, a text to somebody who is there costs too little to wait. */
const SHORT_BYTES = 4_096;
/** No id of ours is longer. */
const MOST_OF_AN_ID = 100;
/** What each of them takes in memory. */
const ID_BYTES = 200;
/** Reactions and the like, to a group: they may be about a message of somebody whose letters still wait. */
const mayNeedOthers = ({ envelope }: Letter) =>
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

  /** Where this person is connected. */
  function readersAt(did: Did) {
    const theirs = [...sockets().of(did)].flatMap((connection) => flows.get(connection) ?? []);
    return theirs.map((flow) => {
      const { heardAt, answeredAt } = flow;
      return { heardAt, answeredAt, askForProof: () => askForProof(flow) };
    });
  }

  const nextRound = createRounds();
  /** Bytes sent in this round. */
  let sentNow = 0;
  function countSent(bytes: number) {
    if (!sentNow)
      setImmediate(() => {
        sentNow = 0;
      });
    sentNow += bytes;
  }

  function settle({ connection: { did }, open }: Flow, deliveries: readonly Delivered[]) {
    for (const [id] of deliveries) open.delete(id);
    forget(did, deliveries);
    mailbox.settle(did, deliveries);
  }

  function settleNamed(flow: Flow, ids: readonly unknown[]) {
    const deliveries: Delivered[] = [];
    for (const id of ids) {
      if (typeof id !== 'string' || id.length > MOST_OF_AN_ID) continue;
      const n = flow.open.get(id);
      if (n !== undefined) deliveries.push([id, n]);
      else if (flow.stage !== 'live' && flow.named.size < memoryLimits.namedEarly.most) flow.named.add(id);
    }
    settle(flow, deliveries);
  }

  function send(flow: Flow, letter: Letter, n = letter.n) {
    const { did } = flow.connection;
    const id = deliveryId(letter, did);
    // Read once more, and on its way already.
    if (flow.open.get(id) === n) return;
    if (letter.expiresAt <= clock.earliest() || flow.named.delete(id)) return settle(flow, [[id, n]]);
    if (flow.open.size >= memoryLimits.openDeliveries.most) flow.open.delete(flow.open.keys().next().value!);
    flow.open.set(id, n);
    const doubt = wasDoubted(letter.acceptedAt) ? ',"is_doubted":true' : '';
    flow.connection.sendText(
      `{"event":"INCOMING_MESSAGE","data":{"envelope":${letter.envelope},"relayed_at":${letter.acceptedAt},"delivery_id":"${id}"${doubt}}}`,
    );
    countSent(letter.envelope.length);
    if (flow.pace.add(letter.envelope.length)) askForProof(flow);
  }

  function askForProof(flow: Flow) {
    flow.pace.askForProof(() => {
      flow.answeredAt = elapsed();
      if (flow.stage === 'live') return;
      flow.heardAt = elapsed();
      sendOn(flow);
    });
  }

  /** The next of what waits, as soon as the line has room for it. */
  function sendOn(flow: Flow) {
    const { connection, pace } = flow;
    if (flow.stage !== 'behind' || !flows.has(connection)) return;
    const isFull = pace.isFull();
    if (isFull) {
      askForProof(flow);
      if (!flow.isHeldUp) flow.mayHaveFriends = true;
      flow.isHeldUp = true;
    }
    const fromFriends = flow.mayHaveFriends && !pace.isFull(ROOM_FOR_FRIENDS);
    if (isFull && !fromFriends) return;
    if (sentNow < MOST_SENT_NOW || mailbox.readsInPieces) return readPage(flow, fromFriends);
    flow.stage = 'waiting';
    nextRound(sources.surroundingsOf(connection.did))
      .then(() => {
        flow.stage = 'behind';
        sendOn(flow);
      })
      .catch((error) => report('mail could not be sent', error));
  }

  function readPage(flow: Flow, fromFriends: boolean) {
    const { connection, pace } = flow;
    flow.stage = 'reading';
    if (fromFriends) flow.mayHaveFriends = false;
    else flow.due = 0;
    mailbox.after(
      connection.did,
      fromFriends ? Math.max(flow.sent, flow.sentAhead) : flow.sent,
      (page, last) => {
        flow.stage = 'behind';
        if (!flows.has(connection)) return;
        if (flow.isUnsure) {
          flow.isUnsure = false;
          beginAnew(flow);
          return readPage(flow, false);
        }
        if (fromFriends) takeFriends(flow, page, last);
        else takePage(flow, page, last);
        if (flow.whenRead.length) for (const run of flow.whenRead.splice(0)) run();
      },
      { fromFriends, mostBytes: fromFriends ? undefined : pace.room() },
    );
  }

  function takePage(flow: Flow, page: Letter[], last?: number) {
    const { connection } = flow;
    for (const letter of page) {
      flow.sent = letter.n;
      send(flow, letter);
      if (letter.wake) watch(connection.did, letter.n, letter.wake);
    }
    if (last === undefined) return connection.next(() => sendOn(flow));
    flow.sent = Math.max(flow.sent, last);
    flow.stage = 'live';
    flow.isHeldUp = false;
    flow.mayHaveFriends = false;
    flow.named.clear();
    if (flow.due > flow.sent) fallBehind(flow);
  }

  /** They come once more with the others, and are passed over then. */
  function takeFriends(flow: Flow, page: Letter[], last?: number) {
    const { connection } = flow;
    for (const letter of page) {
      flow.sentAhead = letter.n;
      if (mayNeedOthers(letter)) continue;
      send(flow, letter);
      if (letter.wake) watch(connection.did, letter.n, letter.wake);
    }
    if (last === undefined) flow.mayHaveFriends = true;
    else flow.sentAhead = Math.max(flow.sentAhead, last);
    connection.next(() => sendOn(flow));
  }

  /** This letter is still to be read from the mailbox. */
  function noteWaiting(flow: Flow, n: number) {
    flow.due = Math.max(flow.due, n);
    if (!flow.isHeldUp) return;
    flow.mayHaveFriends = true;
    if (flow.isCollecting) return;
    flow.isCollecting = true;
    setTimeout(() => {
      flow.isCollecting = false;
      sendOn(flow);
    }, COLLECT_MS);
  }

  function fallBehind(flow: Flow) {
    flow.stage = 'behind';
    sendOn(flow);
  }

  function beginAnew(flow: Flow) {
    flow.sent = 0;
    flow.sentAhead = 0;
    flow.mayHaveFriends = flow.isHeldUp;
  }
  /** The numbers may have fallen: new letters then bear those of letters that were sent before. */
  function readAnew(flow: Flow) {
    if (flow.stage === 'reading') flow.isUnsure = true;
    else beginAnew(flow);
  }

  mailbox.onNews((recipient, n, isUnsure) => {
    for (const connection of sockets().of(recipient)) {
      const flow = flows.get(connection);
      if (!flow) continue;
      if (isUnsure) readAnew(flow);
      if (n <= flow.sent) continue;
      noteWaiting(flow, n);
      if (flow.stage === 'live') fallBehind(flow);
    }
  });

  chores.every(1_000, () => {
    for (const flow of flows.values()) {
      const ids = flow.open.size + flow.named.size;
      if (ids === flow.weighed) continue;
      flow.weighed = ids;
      flow.connection.weigh(ids * ID_BYTES);
    }
  });

  return {
    begin(connection: Connection) {
      const flow: Flow = {
        connection,
        sent: 0,
        sentAhead: 0,
        stage: 'behind',
        isUnsure: false,
        due: 0,
        whenRead: [],
        pace: createLinePace(connection, elapsed),
        isHeldUp: false,
        mayHaveFriends: false,
        isCollecting: false,
        open: new Map(),
        named: new Set(),
        weighed: 0,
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

    /** Sends the letter to every connection that has caught up; the others find it in the mailbox. */
    deliver(letter: Letter, recipient: Did, n: number) {
      for (const connection of sockets().of(recipient)) {
        const flow = flows.get(connection);
        if (!flow) continue;
        if (flow.stage !== 'live') {
          noteWaiting(flow, n);
          continue;
        }
        if (n <= flow.sent) continue;
        const isTooMuch = sentNow >= MOST_SENT_NOW && letter.envelope.length > SHORT_BYTES;
        if (isTooMuch || flow.pace.isFull() || !mailbox.isNext(flow.sent, n)) {
          fallBehind(flow);
          continue;
        }
        flow.sent = n;
        send(flow, letter, n);
      }
    },
    watch,

    /** Runs behind the mail that is on its way from the database. */
    whenRead(connection: Connection, run: () => void) {
      const flow = flows.get(connection);
      if (flow?.stage === 'reading') flow.whenRead.push(run);
      else run();
    },

    /** What a heartbeat says about saved deliveries. */
    heard(connection: Connection, saved: unknown) {
      const flow = flows.get(connection);
      if (!flow) return;
      flow.heardAt = elapsed();
      if (Array.isArray(saved)) settleNamed(flow, saved);
    },
  };
}
export type Delivery = ReturnType<typeof createDelivery>;
