/**
 * Carries mail from the mailbox to connected people. A connection first gets what waited, page by page, then everything
 * live. A delivery leaves the mailbox when the client names it as saved or, for clients that never do, when a ping sent
 * behind it was answered; until then it is sent again on the next connection under the same id, and counts as missed when the
 * client falls silent.
 */
import type { Did } from '../../src/foundation/records';
import type { Chores } from '../chores';
import type { Connection, Sockets } from '../sockets';
import { type Delivered, deliveryId, type Letter, type Mailbox } from './mailbox';

type Flow = {
  connection: Connection;
  /** The last letter sent. */
  sent: number;
  /** The last letter behind which a ping was answered. */
  proven: number;
  /** Nothing older waits in the mailbox. */
  live: boolean;
  asking: boolean;
  /** Sent and not settled: delivery id and letter. */
  open: Map<string, number>;
  /** Whether the client names what it saved: unknown until its first heartbeat, and until then nothing is removed. */
  names: boolean | undefined;
  /** Named before they were sent again on this connection. */
  named: Set<string>;
  /** When the client last showed that it runs. */
  heardAt: number;
  /** When a ping was last answered. The browser does so for a page that is frozen or just closing, too. */
  answeredAt: number;
};
/** `isConnected`: the line works, but nobody behind it takes anything. */
type Watch = { at: number; unanswered: (isConnected: boolean) => void };

/** Beyond this many bytes that the client has not taken, mail waits in the mailbox instead of in memory. */
const MOST_BACKLOG = 4 * 1024 * 1024;
const PROOF_PAUSE_MS = 50;
const ANSWER_MS = 10_000;
/** Who only loads the page again is back by then. */
const GONE_MS = 5_000;
const MOST_NAMED = 5_000;
/** What is named after so many others stays in the mailbox, and is sent and named again on the next connection. */
const MOST_OPEN = 20_000;
/** Of one person: all would say the same to their phone. */
const MOST_WATCHED = 1_000;

type Deps = { mailbox: Mailbox; chores: Chores; sockets(): Sockets; now(): number };

export function createDelivery({ mailbox, chores, sockets, now }: Deps) {
  const flows = new Map<Connection, Flow>();
  const unproven = new Set<Flow>();
  /** By letter. */
  const watches = new Map<Did, Map<number, Watch>>();

  function settle({ connection: { did }, open }: Flow, deliveries: readonly Delivered[]) {
    const watched = watches.get(did);
    for (const [id, n] of deliveries) {
      open.delete(id);
      watched?.delete(n);
    }
    mailbox.settle(did, deliveries);
  }

  function settleNamed(flow: Flow, ids: readonly unknown[]) {
    const deliveries: Delivered[] = [];
    for (const id of ids) {
      if (typeof id !== 'string') continue;
      const n = flow.open.get(id);
      if (n !== undefined) deliveries.push([id, n]);
      else if (!flow.live && flow.named.size < MOST_NAMED) flow.named.add(id);
    }
    settle(flow, deliveries);
  }

  function settleProven(flow: Flow) {
    if (flow.names !== false) return;
    const deliveries: Delivered[] = [];
    for (const delivery of flow.open) {
      if (delivery[1] > flow.proven) break;
      deliveries.push(delivery);
    }
    settle(flow, deliveries);
  }

  function send(flow: Flow, letter: Letter) {
    const { did } = flow.connection;
    const id = deliveryId(letter, did);
    flow.sent = letter.n;
    if (letter.expiresAt <= now() || flow.named.delete(id)) return settle(flow, [[id, letter.n]]);
    if (flow.open.size >= MOST_OPEN) flow.open.delete(flow.open.keys().next().value!);
    flow.open.set(id, letter.n);
    flow.connection.sendText(
      `{"event":"INCOMING_MESSAGE","data":{"envelope":${letter.envelope},"relayed_at":${letter.acceptedAt},"delivery_id":"${id}"}}`,
    );
  }

  /** One ping at a time, for all that was sent before it. */
  function askForProof(flow: Flow) {
    if (flow.asking) return;
    flow.asking = true;
    const { sent } = flow;
    flow.connection.ping(() => {
      flow.asking = false;
      flow.proven = sent;
      flow.answeredAt = now();
      if (!flow.names || !flow.live) flow.heardAt = now();
      settleProven(flow);
      if (!flow.live) sendPage(flow);
      else if (flow.sent > sent) proveSoon(flow);
    });
  }

  /** A ping for each live delivery would cost as much as the delivery, and says nothing of a client that names them. */
  function proveSoon(flow: Flow) {
    if (flow.names && flow.live) return;
    if (!unproven.size)
      setTimeout(() => {
        const flows = [...unproven];
        unproven.clear();
        for (const one of flows) askForProof(one);
      }, PROOF_PAUSE_MS);
    unproven.add(flow);
  }

  function sendPage(flow: Flow) {
    const page = mailbox.after(flow.connection.did, flow.sent);
    flow.live = page.length === 0;
    if (flow.live) flow.named.clear();
    for (const letter of page) {
      if (flow.connection.backlog() > MOST_BACKLOG) break;
      send(flow, letter);
    }
    if (!flow.live) askForProof(flow);
  }

  chores.every(1_000, () => {
    for (const [did, watched] of watches) {
      const theirs = [...sockets().of(did)].flatMap((connection) => flows.get(connection) ?? []);
      // Who is still busy with older mail is there all the same.
      const heardAt = Math.max(...theirs.map((flow) => flow.heardAt));
      const patience = theirs.length ? ANSWER_MS : GONE_MS;
      for (const [n, watch] of watched) {
        watch.at = Math.max(watch.at, heardAt);
        const waited = now() - watch.at;
        if (waited >= patience / 2) theirs.forEach(askForProof);
        if (waited < patience) continue;
        watched.delete(n);
        watch.unanswered(theirs.some((flow) => flow.answeredAt > watch.at));
      }
      if (!watched.size) watches.delete(did);
    }
  });

  return {
    begin(connection: Connection) {
      const flow: Flow = {
        connection,
        sent: 0,
        proven: 0,
        live: false,
        asking: false,
        open: new Map(),
        names: undefined,
        named: new Set(),
        heardAt: now(),
        answeredAt: 0,
      };
      flows.set(connection, flow);
      sendPage(flow);
    },
    end: (connection: Connection) => void flows.delete(connection),

    /** To every connection that has caught up; the others find it in the mailbox. */
    deliver(letter: Letter, recipient: Did) {
      for (const connection of sockets().of(recipient)) {
        const flow = flows.get(connection);
        if (!flow?.live) continue;
        if (connection.backlog() > MOST_BACKLOG) flow.live = false;
        else send(flow, letter);
        proveSoon(flow);
      }
    },

    /** Calls back when no client of the recipient has taken the letter, and none has shown for some seconds that it runs. */
    watch({ n }: Letter, recipient: Did, unanswered: Watch['unanswered']) {
      const watched = watches.get(recipient) ?? new Map<number, Watch>();
      watches.set(recipient, watched);
      if (watched.size < MOST_WATCHED) watched.set(n, { at: now(), unanswered });
    },

    /** What a heartbeat says about saved deliveries. */
    heard(connection: Connection, saved: unknown) {
      const flow = flows.get(connection);
      if (!flow) return;
      flow.heardAt = now();
      if (Array.isArray(saved)) {
        flow.names = true;
        settleNamed(flow, saved);
      } else {
        flow.names ??= false;
        settleProven(flow);
      }
    },
  };
}
export type Delivery = ReturnType<typeof createDelivery>;
