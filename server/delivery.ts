/**
 * Carries mail from the mailbox to connected people. A connection first gets what waited, page by page, then everything
 * live. A delivery leaves the mailbox when the client names it as saved or, for clients that never do, when a ping sent
 * behind it was answered; until then it is sent again on the next connection under the same id.
 */
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import { type Delivered, deliveryId, type Letter, type Mailbox } from './mailbox';
import type { Connection, Sockets } from './sockets';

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
};
type Watch = { at: number; unanswered: () => void };

/** Beyond this many bytes that the client has not taken, mail waits in the mailbox instead of in memory. */
const MOST_BACKLOG = 4 * 1024 * 1024;
const PROOF_PAUSE_MS = 50;
const ANSWER_MS = 10_000;
const MOST_NAMED = 5_000;
/** What is named after so many others stays in the mailbox, and is sent and named again on the next connection. */
const MOST_OPEN = 20_000;

type Deps = { mailbox: Mailbox; chores: Chores; sockets(): Sockets; now(): number };

export function createDelivery({ mailbox, chores, sockets, now }: Deps) {
  const flows = new Map<Connection, Flow>();
  const unproven = new Set<Flow>();
  /** Whose clients name what they saved: that proves as much, and nearly always comes before a ping is due. */
  const unnamed = new Set<Flow>();
  const watches = new Map<Did, Watch[]>();

  function settle(flow: Flow, deliveries: readonly Delivered[]) {
    for (const [id] of deliveries) flow.open.delete(id);
    mailbox.settle(flow.connection.did, deliveries);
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
    if (flow.live && !flow.open.size) watches.delete(flow.connection.did);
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
    if (letter.expiresAt <= now() || flow.named.delete(id)) return mailbox.settle(did, [[id, letter.n]]);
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
    const askedAt = now();
    flow.connection.ping(() => {
      flow.asking = false;
      flow.proven = sent;
      const { did } = flow.connection;
      // Somebody who still fetches older mail is there all the same.
      const rest = watches.get(did)?.filter((watch) => watch.at > askedAt);
      if (rest?.length) watches.set(did, rest);
      else watches.delete(did);
      settleProven(flow);
      if (!flow.live) sendPage(flow);
      else if (flow.sent > sent) proveSoon(flow);
    });
  }

  /** A ping for each live delivery would cost as much as the delivery. */
  function proveSoon(flow: Flow) {
    if (flow.names && flow.live) return void unnamed.add(flow);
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
    for (const flow of unnamed) if (flow.open.size) askForProof(flow);
    unnamed.clear();
    for (const [did, waiting] of watches) {
      const late = waiting.filter((watch) => now() - watch.at >= ANSWER_MS);
      if (!late.length) continue;
      const rest = waiting.filter((watch) => !late.includes(watch));
      if (rest.length) watches.set(did, rest);
      else watches.delete(did);
      for (const { unanswered } of late) unanswered();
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

    /** Calls back when no connection of the recipient answers a ping within ten seconds. */
    watch(recipient: Did, unanswered: () => void) {
      const watch = { at: now(), unanswered };
      const waiting = watches.get(recipient);
      if (waiting) waiting.push(watch);
      else watches.set(recipient, [watch]);
    },

    /** What a heartbeat says about saved deliveries. */
    heard(connection: Connection, saved: unknown) {
      const flow = flows.get(connection);
      if (!flow) return;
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
