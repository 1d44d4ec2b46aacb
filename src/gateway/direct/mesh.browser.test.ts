/*
 * Connects several meshes inside one browser page over RTCPeerConnection and checks which
 * connections they open, keep, replace and close. Signals travel from mesh to mesh through an
 * in-memory line that a test can cut or hold back, while texts take the data channels. The meshes
 * share one hand-moved clock, and their heartbeat interval is faked, so a test decides when a beat
 * happens. WebRTC itself runs in real time, so its results have to be polled for.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Did } from '../../foundation/records';
import { encodeP2pDirectControl, parseControlMessage } from '../../protocol/controlMessage';
import { createPeerConnection } from '../peerConnection';
import { createP2pDirectMesh, type P2pDirectMesh } from './P2pDirectMesh';

const [ada, ben] = ['did:quor:a', 'did:quor:b'];

let time = 0;
beforeEach(() => {
  time = 1_000_000;
  // Only the interval is faked. `setTimeout` stays real, because a test below uses it to let
  // signals arrive.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
});
afterEach(() => void vi.useRealTimers());

/** Lets time pass in steps of one heartbeat. */
function pass(seconds: number) {
  for (let i = 0; i < seconds; i += 15) {
    // The clock moves before the timers run, because `beat` compares `now()` with the last
    // activity and would otherwise judge by the time of the previous step.
    time += 15_000;
    vi.advanceTimersByTime(15_000);
  }
}

type Sent = { to: Did; action: string };

/**
 * Creates people whose signals reach each other in order after a short delay. `holds` selects signals that are held back until `release` is
 * called.
 */
function createPeople(isLinkWanted = (_own: Did, _other: Did) => true) {
  const meshes = new Map<Did, P2pDirectMesh>();
  const sent: Sent[] = [];
  const held: (() => void)[] = [];
  const line = { holds: (_signal: Sent) => false, isCut: false };
  const connections: RTCPeerConnection[] = [];

  function join(own: Did) {
    const heard: string[] = [];
    const states: boolean[] = [];
    const mesh = createP2pDirectMesh({
      async sendSignal(to, text) {
        const signal = parseControlMessage(text);
        // With the line cut and no peer on the local network, `dispatchSignal` returns false,
        // which makes a session close when its offer or answer cannot be sent.
        if (line.isCut || signal?.kind !== 'p2p_direct') return false;
        const entry = { to, action: signal.action };
        sent.push(entry);
        // The recipient is looked up on delivery, so after a second `join` with the same DID,
        // signals reach the newer mesh.
        const deliver = () => meshes.get(to)?.handleSignal(own, signal);
        // Microtasks run in the order in which they were queued, which keeps the signals in order.
        // A held signal is overtaken by later ones.
        if (line.holds(entry)) held.push(deliver);
        else queueMicrotask(deliver);
        return true;
      },
      getIceServers: async () => [],
      createPeerConnection(servers) {
        const connection = createPeerConnection(servers);
        connections.push(connection);
        return connection;
      },
      isLinkWanted: (other) => isLinkWanted(own, other),
      lan: { isPeerDiscovered: () => false, sendLanSignal: () => false, onSignalReceived: () => () => {} },
      now: () => time,
    });
    meshes.set(own, mesh);
    mesh.onInboundMessage((from, text) => void heard.push(`${from} ${text.slice(0, 20)}`));
    mesh.onLinkChange((_did, isOpen) => void states.push(isOpen));
    onTestFinished(mesh.closeAll);
    return { mesh, heard, states };
  }
  return { join, sent, line, connections, release: () => held.splice(0).forEach((deliver) => void deliver()) };
}

const linked = async (...meshes: [P2pDirectMesh, Did][]) => {
  for (const [mesh, other] of meshes) await expect.poll(() => mesh.isDirectConnected(other)).toBe(true);
};

test('two devices connect directly even if ICE candidates arrive before the answer, and both notice when the connection ends', async () => {
  const people = createPeople();
  // Holding back only the answer lets Ben's ICE candidates reach Ada before she has his session
  // description.
  people.line.holds = ({ action }) => action === 'answer';
  const [a, b] = [people.join(ada), people.join(ben)];
  expect([a.mesh.sendDirect(ben, 'too early'), await a.mesh.sendWhenRoom(ben, 'too early')]).toEqual([false, false]);
  await a.mesh.ensureDirectConnection(ben);
  // The second call finds the session still connecting and returns, so only one offer is counted
  // below.
  await a.mesh.ensureDirectConnection(ben);
  await expect
    .poll(() => people.sent.filter(({ to, action }) => to === ada && action === 'ice').length)
    .toBeGreaterThan(0);
  people.release();
  await linked([a.mesh, ben], [b.mesh, ada]);
  expect([a.mesh.sessions.size, people.sent.filter(({ action }) => action === 'offer').length]).toEqual([1, 1]);

  expect(a.mesh.sendDirect(' DID:QUOR:B ', 'hello')).toBe(true);
  await expect.poll(() => b.heard).toEqual([`${ada} hello`]);
  // Closing a session sends no signal. Ada's side has to notice it from the WebRTC connection
  // itself.
  b.mesh.closeUnless(() => false);
  await expect.poll(() => a.states).toEqual([true, false]);
  expect([a.mesh.sessions.size, b.mesh.sessions.size, b.states.at(-1)]).toEqual([0, 0, false]);
});

test('when the send buffer of a direct connection is full, texts that can wait are sent later, and all others are refused', async () => {
  const people = createPeople();
  const [a, b] = [people.join(ada), people.join(ben)];
  await a.mesh.ensureDirectConnection(ben);
  await linked([a.mesh, ben], [b.mesh, ada]);
  const piece = 'x'.repeat(87_600);
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const outcomes = Array.from({ length: 40 }, () => a.mesh.sendDirect(ben, piece));
  // Before the twelfth text, at most 11 × 87,600 = 963,600 bytes are waiting, which is below the
  // limit of 1,048,576. Twelve texts make 1,051,200 bytes, so from then on a text can be refused.
  expect(outcomes.slice(0, 12)).not.toContain(false);
  expect(outcomes.at(-1)).toBe(false);
  expect(warnings).toHaveBeenCalledWith(expect.stringContaining('Backpressure saturated'));
  warnings.mockRestore();
  // All waiting calls are woken together, but each one checks the buffer again before it sends,
  // and waits once more if earlier ones have filled it.
  const waited = await Promise.all(Array.from({ length: 60 }, () => a.mesh.sendWhenRoom(ben, piece)));
  expect(waited).not.toContain(false);
  await expect.poll(() => b.heard.length).toBe(outcomes.filter(Boolean).length + 60);
  // The text is too long for the browser on the other device, so it is not sent.
  expect(await a.mesh.sendWhenRoom(ben, '中'.repeat(100_000))).toBe(false);
  // The refused text takes 300,000 bytes in UTF-8. It is turned down before `channel.send`, so the
  // channel stays open.
  expect(a.mesh.isDirectConnected(ben)).toBe(true);
});

test('if two devices send each other an offer at the same time, they end up with one connection', async () => {
  const people = createPeople();
  const [a, b] = [people.join(ada), people.join(ben)];
  // Both sessions exist before either offer arrives. The device with the higher session id ignores
  // the other's offer, and the device with the lower id replaces its own session and answers.
  await Promise.all([a.mesh.ensureDirectConnection(ben), b.mesh.ensureDirectConnection(ada)]);
  await linked([a.mesh, ben], [b.mesh, ada]);
  const [ofAda, ofBen] = [a.mesh.sessions.get(ben)!, b.mesh.sessions.get(ada)!];
  expect(ofAda.sessionId).toBe(ofBen.sessionId);
  // The clock is the same for both, so the random end of the session id decides who wins. Sorting
  // makes the check independent of that.
  expect([ofAda.isInitiator, ofBen.isInitiator].sort()).toEqual([false, true]);
  a.mesh.sendDirect(ben, 'over the one');
  await expect.poll(() => b.heard).toEqual([`${ada} over the one`]);
});

test('a new direct connection replaces the former one, and stays open when the former one ends', async () => {
  const people = createPeople();
  const [a, b] = [people.join(ada), people.join(ben)];
  await a.mesh.ensureDirectConnection(ben);
  await linked([a.mesh, ben], [b.mesh, ada]);
  // Ada's page was killed and opened again.
  const again = people.join(ada);
  await again.mesh.ensureDirectConnection(ben);
  await linked([again.mesh, ben], [b.mesh, ada]);
  await expect.poll(() => a.mesh.sessions.size).toBe(0);
  expect([b.mesh.isDirectConnected(ada), b.states]).toEqual([true, [true, false, true]]);
  // Signals that belong to another direct connection are ignored.
  for (const action of ['close', 'answer', 'ping'] as const)
    b.mesh.handleSignal(ada, { kind: 'p2p_direct', action, sessionId: 'p2p_other', sdp: 'v=0' });
  expect(b.mesh.isDirectConnected(ada)).toBe(true);
});

test('an offer for a direct connection gets no answer from a person who is not sharing a file', async () => {
  const people = createPeople((own) => own === ada);
  const [a, b] = [people.join(ada), people.join(ben)];
  await a.mesh.ensureDirectConnection(ben);
  await expect.poll(() => people.sent.filter(({ action }) => action === 'ice').length).toBeGreaterThan(0);
  expect(people.connections).toHaveLength(1);
  expect(b.mesh.sessions.size).toBe(0);
  expect(people.sent.filter(({ to }) => to === ada)).toEqual([]);
  // Nothing was heard since the session began. At 45 s the silence is not yet longer than the
  // limit, so the beat at 60 s closes it.
  pass(60);
  expect(a.mesh.sessions.size).toBe(0);
});

test('a direct connection is kept open while it is used, and closed after a minute without use', async () => {
  const people = createPeople();
  const [a, b] = [people.join(ada), people.join(ben)];
  await a.mesh.ensureDirectConnection(ben);
  await linked([a.mesh, ben], [b.mesh, ada]);
  const count = (action: string) => people.sent.filter((signal) => signal.action === action).length;
  // Six rounds last 90 s, longer than both time limits. Each beat brings a ping from either side
  // and a pong to each, hence 2 × i of both.
  for (let i = 1; i <= 6; i++) {
    a.mesh.sendDirect(ben, `piece ${i}`);
    await expect.poll(() => b.heard.length).toBe(i);
    pass(15);
    await expect.poll(() => [count('ping'), count('pong')]).toEqual([2 * i, 2 * i]);
  }
  expect(a.mesh.isDirectConnected(ben)).toBe(true);
  // The last text is already 15 s old here. The third turn reaches exactly 60 s, which is still
  // allowed, and the fourth closes both sessions at 75 s.
  for (let i = 0; i < 5; i++) {
    pass(15);
    // Lets pings and pongs arrive before the next beat. Without them, the sessions would be closed
    // for silence instead of lack of use.
    await new Promise((next) => setTimeout(next));
  }
  await expect.poll(() => [a.mesh.sessions.size, b.mesh.sessions.size]).toEqual([0, 0]);
  const { length } = people.sent;
  pass(120);
  expect(people.sent).toHaveLength(length);
});

test('if the offer for a direct connection cannot be sent, the next attempt has to wait', async () => {
  const people = createPeople();
  const [a, b] = [people.join(ada), people.join(ben)];
  people.line.isCut = true;
  await a.mesh.ensureDirectConnection(ben);
  expect(a.mesh.sessions.size).toBe(0);
  people.line.isCut = false;
  // The failed attempt has already stored its time, so this call returns without an offer.
  await a.mesh.ensureDirectConnection(ben);
  expect(people.sent).toEqual([]);
  // Exactly 30 s is enough, because only a shorter gap is refused.
  time += 30_000;
  await a.mesh.ensureDirectConnection(ben);
  await linked([a.mesh, ben], [b.mesh, ada]);
});

test('incomplete signals about a direct connection are ignored without an error', () => {
  const { mesh } = createPeople().join(ada);
  // The offer is dropped for its missing `sdp`, and the other signals because no session has their
  // id.
  for (const action of ['offer', 'answer', 'ice', 'ping', 'close'] as const) {
    const signal = parseControlMessage(encodeP2pDirectControl({ action, sessionId: 'p2p_1' }));
    if (signal?.kind === 'p2p_direct') mesh.handleSignal(ben, signal);
  }
  expect(mesh.sessions.size).toBe(0);
});
