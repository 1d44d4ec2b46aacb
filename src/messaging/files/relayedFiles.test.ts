/** Large files through a real gateway, for devices that cannot connect directly. */
import { expect, test } from 'vitest';
import { type Bytes, sha256HexAsync } from '../../foundation/bytes';
import { createBreakableConnection } from '../../gateway/testing/tabs';
import type { FileManifest } from '../../protocol/fileOffer';
import { messageContent } from '../../protocol/messageContent';
import { eventually } from '../testing/eventually';
import { person } from '../testing/fixtures';
import { type TestUserOptions, testPeople } from '../testing/testPeople';
import { createFileTransfers } from './fileTransfers';
import { memoryFileStore } from './testing/memoryFileStore';
import { hashFile, joinFile } from './wholeFile';

const { gateway, open } = testPeople();

/**
 * Opens a user whose file transfers run on a memory store and without a direct connection. The
 * user connects last, so that the packet handler is in place before the gateway can deliver
 * anything.
 */
async function start(name: string, options?: TestUserOptions) {
  const user = await open(name, options);
  const fileStore = memoryFileStore();
  const { store, services } = user;
  store.set('fileTransfers', {});
  store.set('offeredFiles', {});
  const joined: Blob[] = [];
  // With these answers, packets and chunks both fall through to the gateway. `sendWhenRoom` can be
  // left out, because `sendChunk` asks `isDirectConnected` first and stops there.
  Object.assign(services, {
    p2pDirectMesh: { ensureDirectConnection: async () => {}, isDirectConnected: () => false, sendDirect: () => false },
  });
  services.fileTransfers = createFileTransfers({
    ...{ store, services, fileStore, now: Date.now },
    worker: {
      // Hashing and joining run in the test itself instead of in a `Worker`.
      hash: (file) => hashFile(file, () => {}),
      async join(manifest) {
        // Joined files are kept so that the test can compare their bytes with the original.
        joined.push(await joinFile(manifest, fileStore, () => {}));
        return joined.at(-1)!;
      },
    },
    hasRoomFor: async () => true,
  });
  Object.assign(services.features, {
    inbound: {
      ...services.features.inbound,
      filePacket: (text: string, { senderDid }: { senderDid: string }) =>
        services.fileTransfers.takeText(text, senderDid),
    },
  });
  await user.connect();
  return { ...user, joined };
}

test('on a slow connection, each chunk of a file is sent only once, and a message written meanwhile does not wait for the whole file', async () => {
  // Only Ann connects through the connection that is slowed down later; Bob reaches the gateway
  // directly.
  const connection = await createBreakableConnection(gateway().port);
  const [ann, bob] = [await start('Ann', { origin: `http://127.0.0.1:${connection.port}` }), await start('Bob')];
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  // The pattern repeats every 251 bytes, which does not divide 65,536. The second block therefore
  // starts with 25 and the third with 50, so blocks joined in the wrong order would change the
  // hash.
  const bytes: Bytes = Uint8Array.from({ length: 18 * 65_536 }, (_, i) => i % 251);
  await ann.services.fileTransfers.offer(bob.did, new File([bytes], 'film.mp4'));
  await eventually(() => expect(bob.thread(ann.did)).toHaveLength(1));
  const { card } = messageContent(bob.thread(ann.did)[0]!);
  const manifest = (card as { manifest: FileManifest }).manifest;

  // On the slowed connection, a batch of chunks takes longer than the timeout after which the receiver usually requests missing chunks
  // again.
  connection.slowDown(400_000);
  bob.services.fileTransfers.startOrResumeDownload(manifest, ann.did);
  const progress = () => bob.store.get().fileTransfers[manifest.fileId];
  await eventually(() => expect(progress()?.currentChunk).toBeGreaterThan(4));
  // Not awaited, so that `before` is read while the message is still on its way.
  void ann.services.messageSender.send(bob.did, { body: 'hello' });
  const before = progress()!.currentChunk;
  await eventually(() => expect(bob.thread(ann.did)).toHaveLength(2));
  // If the message had to wait for the file, a download at chunk 5 would move on by up to 13
  // before it arrived.
  expect(progress()!.currentChunk - before).toBeLessThan(8);
  await eventually(() => expect(progress()?.status).toBe('completed'));
  expect(await sha256HexAsync(new Uint8Array(await bob.joined[0]!.arrayBuffer()))).toBe(await sha256HexAsync(bytes));
  // Only relayed frames with more than 65,536 characters of JSON count, which leaves out the short
  // message and other small packets. A single chunk sent twice would make 19.
  const chunks = gateway().frames.filter(
    ({ action, data }) => action === 'Relay' && JSON.stringify(data).length > 65_536,
  );
  expect(chunks).toHaveLength(18);
  connection.close();
});
