/** The direct connections of two people, with real WebRTC. */
import { expect, onTestFinished, test } from 'vitest';
import type { Did } from '../../foundation/records';
import type { InboundDelivery } from '../../gateway/wire';
import { parsePeerControl } from '../../protocol/controlMessage';
import { BEA, ME, messagingStore } from '../testing/fixtures';
import { createFileLinks } from './fileLinks';

type Links = ReturnType<typeof createFileLinks>;

/**
 * Connects two people within one page. Their signals go straight to the other's mesh through
 * `people`, without a gateway.
 */
function connect() {
  const people = new Map<Did, Links>();
  function join(did: Did, friend: Did) {
    const store = messagingStore({ isCryptoLeader: true, contacts: [{ did: friend, name: 'A friend' }] });
    const deliveries: InboundDelivery[] = [];
    // Read anew at each check, so a test can start or end the sharing while it runs.
    const shared = new Set([friend]);
    const links = createFileLinks({
      store,
      services: {
        async sendControl(to, text) {
          const signal = parsePeerControl(text);
          if (signal?.kind === 'p2p_direct')
            queueMicrotask(() => people.get(to)?.p2pDirectMesh.handleSignal(did, signal));
          return { outcome: 'sent' };
        },
        session: { gateway: { injectIncoming: (delivery) => void deliveries.push(delivery) } },
        fileTransfers: {
          isSharedWith: (other) => shared.has(other),
          // Text that contains 'fileId' counts as a file packet and is not passed on as a message.
          takeText: async (text) => text.includes('fileId'),
        },
      },
      // No ICE servers are needed, because both ends run on the same machine.
      getIceServers: async () => [],
    });
    people.set(did, links);
    onTestFinished(links.p2pDirectMesh.closeAll);
    return { store, deliveries, shared, mesh: links.p2pDirectMesh };
  }
  return [join(ME, BEA), join(BEA, ME)] as const;
}

test('friends who share a file have a direct connection until one blocks the other or another tab becomes the leading one', async () => {
  const [me, bea] = connect();
  // Bea shares nothing now, so she neither accepts my connection nor opens one herself. My session
  // remains, without an answer.
  bea.shared.clear();
  await me.mesh.ensureDirectConnection(BEA);
  await bea.mesh.ensureDirectConnection(ME);
  expect([me.mesh.sessions.size, bea.mesh.sessions.size]).toEqual([1, 0]);
  // Closes my unanswered session, so that the next connection is begun by Bea alone.
  me.mesh.closeUnless(() => false);
  bea.shared.add(ME);
  await bea.mesh.ensureDirectConnection(ME);
  for (const [mesh, did] of [
    [me.mesh, BEA],
    [bea.mesh, ME],
  ] as const)
    await expect.poll(() => mesh.isDirectConnected(did)).toBe(true);

  me.store.set('blockedPeers', [{ did: BEA, name: 'Bea' }]);
  // Changing the store closes my session at once, so this needs no polling. Bea notices only when
  // the connection ends.
  expect(me.mesh.sessions.size).toBe(0);
  await expect.poll(() => bea.mesh.sessions.size).toBe(0);
  await me.mesh.ensureDirectConnection(BEA);
  expect(me.mesh.sessions.size).toBe(0);

  // Bea still has me as a friend and shares with me, so only the lost leading role keeps her from
  // connecting.
  bea.store.set('isCryptoLeader', false);
  await bea.mesh.ensureDirectConnection(ME);
  expect(bea.mesh.sessions.size).toBe(0);
});

test('messages over a direct connection are accepted only from the person at its other end', async () => {
  const [me, bea] = connect();
  await me.mesh.ensureDirectConnection(BEA);
  await expect.poll(() => me.mesh.isDirectConnected(BEA)).toBe(true);
  const envelope = (sender_did: unknown) => JSON.stringify({ type: 'MESSAGE', sender_did, id: '1' });
  // Only the last text is accepted. The others name Bea herself or a number as the author, are not
  // valid JSON, or count as a file packet. Upper case does not matter when authors are compared,
  // and the envelope keeps the spelling it came with.
  for (const text of [envelope(BEA), envelope(7), 'hello', '{', '{"fileId":"x"}', envelope(ME.toUpperCase())])
    me.mesh.sendDirect(BEA, text);
  await expect.poll(() => bea.deliveries.length).toBe(1);
  expect(bea.deliveries[0]!.envelope.sender_did).toBe(ME.toUpperCase());
});
