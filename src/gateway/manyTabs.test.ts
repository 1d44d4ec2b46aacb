/** Tabs of one person open, close, freeze and take the lead at random, while connections break and the gateway goes offline. */
import { expect, test } from 'vitest';
import { createWorld } from '../crypto/testing/simulatedTabs';
import type { CipherEnvelope } from '../foundation/records';
import { GatewayClient } from './GatewayClient';
import type { GatewaySocket, TabChannel } from './gatewayPorts';
import { keepQuiet } from './testing/quiet';
import { nodePorts } from './testing/tabs';
import type { GatewayAction, GatewayEvent } from './wire';

keepQuiet();

type Tab = ReturnType<ReturnType<typeof createDevice>['openTab']>;
type Listener = { hear(message: unknown): void };

/**
 * Simulates one browser and its gateway on the clock and chance of a seeded world. `channels`
 * links the tabs, `lines` holds the connections from which the gateway still takes messages, and
 * `gateway.received` keeps its ids through offline times.
 */
function createDevice(seed: number) {
  const world = createWorld(seed);
  const channels = new Set<Listener>();
  const lines = new Set<{ cut(): void; close(): void }>();
  const gateway = { isUp: true, received: new Set<string>() };

  /** Runs callbacks after random delays, but in the order in which they were passed, as sockets and broadcast channels do. */
  const inOrder = (soon: (run: () => void, ms: number) => void, spreadMs: number) => {
    // No callback may overtake an earlier one. If the first is due at 20 and a second, passed at
    // 5, draws a delay of 3, it moves from 8 to 20 and so waits 15.
    let lastAt = 0;
    return (run: () => void) => {
      lastAt = Math.max(lastAt, world.now() + world.below(spreadMs));
      soon(run, lastAt - world.now());
    };
  };

  function openTab() {
    let state: 'running' | 'frozen' | 'closed' = 'running';
    const frozen: (() => void)[] = [];
    /** All events reach the simulated tab through this function. They wait while the tab is frozen, and are dropped once it is closed. */
    const enter = (run: () => void) => {
      if (state === 'running') run();
      else if (state === 'frozen') frozen.push(run);
    };
    // The tab's state counts when the delay ends, not when it starts: a timer set before a freeze
    // waits in `frozen`.
    const soon = (run: () => void, ms = world.below(5)) => world.later(ms, () => enter(run));
    const own = new Set<Listener>();

    function openChannel(): TabChannel {
      const next = inOrder(soon, 4);
      const listener = { hear: (data: unknown) => next(() => channel.onmessage?.({ data } as never)) };
      const channel: TabChannel = {
        onmessage: null,
        postMessage(message) {
          for (const other of channels) if (!own.has(other)) other.hear(structuredClone(message));
        },
        close: () => void channels.delete(listener),
      };
      channels.add(listener);
      own.add(listener);
      return channel;
    }

    function openSocket(): GatewaySocket {
      let isCut = false;
      // What a tab has sent travels on even if the tab is frozen or closed meanwhile, so `up`
      // bypasses `enter`. Answers go through `soon`, because a frozen tab must not hear them yet.
      const [up, down] = [inOrder((run, ms) => world.later(ms, run), 30), inOrder(soon, 30)];
      const socket = { readyState: 0, bufferedAmount: 0 } as { -readonly [K in keyof GatewaySocket]: GatewaySocket[K] };
      const end = () => {
        lines.delete(line);
        if (socket.readyState === 3) return;
        socket.readyState = 3;
        socket.onclose?.({} as never);
      };
      const line = {
        /** Breaks the connection between tab and gateway without either side noticing. */
        cut() {
          isCut = true;
        },
        // A cut connection cannot report its end: the tab gets no `onclose` and sees only that
        // answers stay away.
        close: () => isCut || soon(end),
      };
      const answer = (event: GatewayEvent) =>
        down(() => isCut || socket.readyState !== 1 || socket.onmessage?.({ data: JSON.stringify(event) } as never));
      function take({ action, data }: Exclude<GatewayAction, { action: 'ListOnline' }>) {
        if (action === 'Auth') answer({ event: 'AUTH_OK' });
        // A relayed envelope gets no answer of its own. Because `up` keeps the order, envelopes
        // sent earlier on this socket are already in `received` when a heartbeat is answered, so
        // the pong confirms them.
        if (action === 'Relay') gateway.received.add(String(data.envelope.id));
        if (action === 'Heartbeat') answer({ event: 'HEARTBEAT_PONG', client_timestamp: data.client_timestamp });
      }
      socket.send = (text) => up(() => isCut || !lines.has(line) || take(JSON.parse(text)));
      socket.close = () => {
        socket.readyState = 3;
        // The line ends only after everything sent before `close` has arrived.
        up(() => void lines.delete(line));
      };
      lines.add(line);
      soon(() => {
        if (socket.readyState !== 0) return;
        if (!gateway.isUp) return end();
        socket.readyState = 1;
        socket.onopen?.({} as never);
        answer({ event: 'AUTH_CHALLENGE', challenge: '', gateway_did: '', ts: 0 });
      }, world.below(60));
      return socket;
    }

    const ports = nodePorts({
      now: world.now,
      setTimer: soon,
      randomBelow: world.below,
      fetch: async () => new Response(null, { status: 404 }),
      openChannel,
      openSocket,
    });
    const client = new GatewayClient('ws://gateway/ws', 'follower', ports);
    client.setAuthSigner(async () => ({ did: 'did:quor:me', identity_key: '', signature: '', ts: 0 }));
    client.connect();
    return {
      client,
      enter,
      soon,
      /** Messages that this tab sends without storing them on the disk. They may be lost if the tab closes. */
      sent: [] as string[],
      isOpen: () => state !== 'closed',
      freeze() {
        if (state === 'running') state = 'frozen';
      },
      /** Handles the events that waited while the tab was frozen, before any new ones. */
      thaw() {
        if (state !== 'frozen') return;
        // Runs one event at a time. The state stays `frozen` until the queue is empty, so events
        // that come in between line up behind the old ones, and closing the tab drops the rest.
        const run = frozen.shift();
        if (!run) state = 'running';
        else {
          run();
          world.later(0, this.thaw.bind(this));
        }
      },
      close() {
        state = 'closed';
        for (const listener of own) channels.delete(listener);
      },
    };
  }

  return { world, gateway, lines, openTab };
}

async function play(seed: number) {
  const { world, gateway, lines, openTab } = createDevice(seed);
  let tabs = [openTab()];
  let leader: Tab | undefined;
  /** Makes another tab the leading one. The old and the new leading tab learn about it in random order. */
  function lead(next: Tab) {
    const concerned = [leader, next];
    // Set before the callbacks run, because they compare with the leader of that moment: if the
    // lead passes from B to C before B's callback runs, B is demoted, not promoted.
    leader = next;
    for (const tab of concerned)
      tab?.soon(() => (tab === leader ? tab.client.promoteToLeader() : tab.client.demoteToFollower()));
  }
  /** Messages that the gateway has not confirmed yet. */
  const outbox = new Set<string>();
  const untrue: string[] = [];
  let written = 0;
  const envelope = (id: string) => ({ type: 'MESSAGE', id }) as CipherEnvelope;
  async function deliver(tab: Tab, id: string) {
    const isSent = await tab.client.sendEnvelopeAndWait(envelope(id));
    if (isSent && !gateway.received.has(id)) untrue.push(id);
    if (isSent) outbox.delete(id);
  }

  const steps: ((tab: Tab) => unknown)[] = [
    () => tabs.length < 4 && tabs.push(openTab()),
    (tab) => tab.close(),
    (tab) => tab.freeze(),
    (tab) => tab.thaw(),
    lead,
    () => {
      for (const line of lines) line.cut();
    },
    () => {
      for (const line of lines) line.close();
    },
    () => {
      gateway.isUp = !gateway.isUp;
      if (!gateway.isUp) for (const line of lines) line.close();
    },
    () => world.pass(20_000),
  ];
  for (let step = 0; step < 80; step++) {
    tabs = tabs.filter((tab) => tab.isOpen());
    if (!tabs.length) tabs.push(openTab());
    const tab = tabs[world.below(tabs.length)]!;
    // Draws 0 in one of three cases, so the tabs also live through rounds without a leader.
    if (!leader?.isOpen() && world.below(3)) lead(tab);
    const id = String(++written);
    // With 9 steps this draws 0 to 26: numbers below 9 run a step, higher odd ones send without
    // waiting, and higher even ones wait for the confirmation, so each case gets a third.
    const what = world.below(3 * steps.length);
    if (what < steps.length) await steps[what]!(tab);
    else if (what % 2)
      tab.enter(() => {
        tab.sent.push(id);
        tab.client.sendEnvelope(envelope(id));
      });
    else {
      // Added outside `enter`, like a message stored on the disk: if the tab closes before it can
      // send, the id is still here at the end.
      outbox.add(id);
      tab.enter(() => void deliver(tab, id));
    }
    await world.pass(world.below(200));
  }

  // From here on nothing breaks any more. The tabs get 100 seconds to reconnect, and then
  // followers must be ready too, not only the leader.
  gateway.isUp = true;
  tabs = tabs.filter((tab) => tab.isOpen());
  if (!tabs.length) tabs.push(openTab());
  for (const tab of tabs) tab.thaw();
  if (!leader?.isOpen()) lead(tabs[0]!);
  await world.pass(100_000);
  expect(tabs.map(({ client }) => client.isReady())).toEqual(tabs.map(() => true));
  // Sends the rest under the same ids from any open tab. `received` is a set, so a second arrival
  // changes nothing.
  for (const id of outbox) void deliver(tabs[world.below(tabs.length)]!, id);
  await world.pass(5_000);
  expect({ untrue, unsent: [...outbox] }).toEqual({ untrue: [], unsent: [] });
  // Checks only tabs that are still open. The test never repeats these messages itself, so the
  // client must have got them through.
  expect(tabs.flatMap(({ sent }) => sent.filter((id) => !gateway.received.has(id)))).toEqual([]);
}

/**
 * `SEED` replays a single run, such as a failed one whose seed stands in the test's name. `SEEDS`
 * sets how many seeds run, counted from 1.
 */
const seeds = process.env.SEED
  ? [Number(process.env.SEED)]
  : Array.from({ length: Number(process.env.SEEDS ?? 30) }, (_, i) => i + 1);
test.each(seeds)(
  'while tabs and connections fail at random, every message arrives, and none counts as sent too early (seed %i)',
  play,
);
