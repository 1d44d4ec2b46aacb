/** Files sent between two people with the real apps, crypto and gateway; only the page is missing. */
import { expect, test, vi } from 'vitest';
import { randomBytes, sha256Hex } from '../../foundation/bytes';
import type { GroupRecord } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { messageContent } from '../../protocol/messageContent';
import { createMessageActions } from '../../thread/row/messageActions';
import { eventually } from '../testing/eventually';
import { BEA, GROUP_DID, person } from '../testing/fixtures';
import { testPeople } from '../testing/testPeople';
import type { TestUser } from '../testing/testUser';

const { gateway, start } = testPeople();

/**
 * Each of the two has the other as a contact. Ann's state is saved right away, so that her contact
 * with Bob is on her disk before a test closes her app and starts it again from there.
 */
async function twoFriends(): Promise<[TestUser, TestUser]> {
  const [ann, bob] = [await start('Ann'), await start('Bob')];
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  await ann.services.stateSaver.save();
  return [ann, bob];
}

/**
 * The tests' own figure, not the constant that `sealChunk` uses. The upload counts below hold only
 * while both are equal: 5_000_000 / 768_000 is about 6.5, so that file has 7 chunks.
 */
const FILE_UPLOAD_CHUNK_BYTES = 768_000;
const bytesOfSize = (size: number) => randomBytes(size);
const pdf = (bytes: Uint8Array<ArrayBuffer>, name = 'contract.pdf') =>
  new File([bytes], name, { type: 'application/pdf' });
/**
 * Counts upload requests, not stored chunks: a chunk whose answer came too late and that was sent
 * again counts twice.
 */
const uploads = () => gateway().frames.filter(({ action }) => action === 'PutBlob').length;
/**
 * The latest row of the chat as this user sees it, or undefined while the chat is empty. It is
 * read anew at each call, so a row kept in a variable does not show later changes.
 */
const rowOf = (user: TestUser, other: TestUser) => user.thread(other.did).at(-1);

test('an upload continues after a lost connection and a reload, and the file arrives complete', async () => {
  const [ann, bob] = await twoFriends();
  const bytes = bytesOfSize(5_000_000);
  // Each upload takes one entry from the front of this list, and an empty entry changes nothing
  // about the answer. Once the list is used up, uploads are answered normally again.
  gateway().switches.blobAnswers = [{}, {}, {}, { delayMs: 600_000 }];
  void ann.services.attachments.send(bob.did, [pdf(bytes)]);
  // The ids of finished chunks have to be in the outbox before the app closes, because the
  // reloaded app continues from them.
  await vi.waitFor(async () => expect((await ann.services.mediaOutbox.getAll())[0]?.cids).toHaveLength(3), {
    timeout: 60_000,
  });
  // The gateway answers the upload of the fourth chunk only after ten minutes. Wait until this upload has begun. Otherwise the first upload
  // after the reload would get the late answer.
  await eventually(() => expect([uploads(), gateway().switches.blobAnswers]).toEqual([4, []]));
  ann.close();

  // Collects each status seen at a change of the store. Looking only at the end would miss a row
  // that was shown as failed for a moment before it was delivered.
  const statuses = new Set<string | undefined>();
  const back = await start('Ann', { disk: ann.disk });
  back.store.subscribe(() => statuses.add(rowOf(back, bob)?.status));
  await eventually(() => expect(rowOf(bob, ann)).toBeDefined());
  await eventually(() => expect(rowOf(back, bob)?.status).toBe('delivered'));
  // 4 uploads before the reload and 4 after it: chunks 1 to 3 are not repeated, chunk 4 is sent
  // again because its answer never came, and chunks 5 to 7 follow.
  expect(uploads()).toBe(8);
  expect(statuses).not.toContain('failed');
  const { media } = messageContent(rowOf(bob, ann)!);
  expect(media).toMatchObject({ name: 'contract.pdf', mime: 'application/pdf', size: 5_000_000 });
  // If the account is closed while a file is being fetched, the file is not cached.
  const { session, mediaCache, mediaFiles } = bob.services;
  const fetching = mediaFiles.contentOf(media!);
  // Nothing is awaited since `contentOf` was called, so the session disappears while the file is
  // still being fetched. It is put back below, before the file is fetched again.
  bob.services.session = null;
  await fetching;
  expect(await mediaCache.get(media!)).toBe(null);
  bob.services.session = session;
  const [content, again] = await Promise.all([mediaFiles.contentOf(media!), mediaFiles.contentOf(media!)]);
  // Equal hashes show that all 7 chunks were decrypted and joined in the right order, across the
  // reload.
  expect(sha256Hex(new Uint8Array(await content!.arrayBuffer()))).toBe(sha256Hex(bytes));
  // Two callers at the same time share one download.
  expect(again).toBe(content);
  // A sent file is in the cache, so the outbox keeps no copy.
  expect((await back.disk.app.getMany({ prefix: 'halvex_media_outbox_v1' })).size).toBe(1);
});

test('a file that the user sends counts as not yet stored until it is in the outbox', async () => {
  const [ann, bob] = await twoFriends();
  const { attachments, mediaOutbox } = ann.services;
  const counts: [unstored: number, kept: number][] = [];
  // `unstoredFiles` is read at once when `note` is called, and the outbox only afterwards. So the
  // first note requires that `sendVoice` raises the count before it waits for anything.
  const note = async () => void counts.push([ann.store.get().unstoredFiles, (await mediaOutbox.getAll()).length]);
  const sending = attachments.sendVoice(bob.did, pdf(bytesOfSize(10)));
  await note();
  await sending;
  await note();
  expect(counts).toEqual([
    [1, 0],
    [0, 1],
  ]);
});

test('a photo in a disappearing message is deleted when its time is over, even if the page closed before the message was stored', async () => {
  const [ann, bob] = await twoFriends();
  ann.store.set('contacts', [{ ...person(bob.did, 'Bob'), expireAfterSec: 300 }]);
  // From here on, Bob's app stores no messages on its disk, but still caches their files.
  bob.store.set('storedStateLoaded', false);
  void ann.services.attachments.send(bob.did, [pdf(bytesOfSize(10))]);
  await eventually(() => expect(rowOf(bob, ann)).toBeDefined());
  const { media } = messageContent(rowOf(bob, ann)!);
  await bob.services.mediaFiles.contentOf(media!);
  // Without this check, the test would also pass if the file had never been cached, because the
  // last check expects null, too.
  expect(await bob.services.mediaCache.get(media!)).not.toBe(null);
  bob.close();

  // Twice the 300 seconds after which the message disappears. The gateway and Bob's new app are
  // moved ahead by the same time, so that their clocks agree.
  const tenMinutes = 600_000;
  gateway().advance(tenMinutes);
  // The disk has the cached file but no row for its message, so the deletion cannot depend on
  // finding that message among the stored ones.
  const back = await start('Bob', { disk: bob.disk, now: () => Date.now() + tenMinutes });
  await eventually(async () => expect(await back.services.mediaCache.get(media!)).toBe(null));
  expect(rowOf(back, ann)).toBeUndefined();
});

test('a file that is sent before all messages have loaded goes out once they have, and a voice note whose recording was interrupted is shown as not sent', async () => {
  const [ann, bob] = await twoFriends();
  const { session, attachments } = ann.services;
  ann.store.set('storedStateLoaded', false);
  ann.services.session = null;
  void attachments.send(bob.did, [pdf(bytesOfSize(10), 'first.pdf')]);
  void attachments.sendVoice(bob.did, pdf(bytesOfSize(10), 'cut short.pdf'), 'A call');
  ann.store.set('storedStateLoaded', true);
  ann.services.session = session;
  // Bob gets a row only if the file was held back while there was no session. If it had been
  // dropped, this would wait in vain.
  await eventually(() => expect(rowOf(bob, ann)).toBeDefined());
  expect(messageContent(rowOf(bob, ann)!).media?.name).toBe('first.pdf');
  expect(ann.thread(bob.did).map(({ status }) => status)).toContain('failed');
});

test('an upload is completed although the connection was lost ten times', async () => {
  const [ann, bob] = await twoFriends();
  // One late answer for each of the ten connections that are cut. The eleventh attempt finds the
  // list empty and gets a normal answer.
  gateway().switches.blobAnswers = Array.from({ length: 10 }, () => ({ delayMs: 600_000 }));
  void ann.services.attachments.send(bob.did, [pdf(bytesOfSize(2 * FILE_UPLOAD_CHUNK_BYTES))]);
  for (let i = 1; i <= 10; i++) {
    // Cut only when the next attempt has reached the gateway. A cut between two attempts would
    // interrupt no upload, and a late answer would be left in the list.
    await eventually(() => expect(uploads()).toBe(i));
    gateway().cut(ann.did);
  }
  // The file has exactly two chunks. `describeMedia` adds `cids` only if there is more than one,
  // so a smaller file would have none to check here.
  await eventually(() => expect(messageContent(rowOf(bob, ann)!).media?.cids).toHaveLength(2));
});

test('the upload of a file stops when its message or its chat is deleted, and its reader gets nothing', async () => {
  const [ann, bob] = await twoFriends();
  const ways = [
    (id: number) => ann.services.messageOutbox.takeBack(id),
    () => ann.services.messageOutbox.dropConversation(bob.did),
  ];
  for (const stop of ways) {
    // Uploads are counted on across both rounds, so each round compares with its own start.
    const before = uploads();
    // The second answer takes 200 ms, which leaves time to stop the file while that chunk is under
    // way and 8 of its 10 chunks have not been sent.
    gateway().switches.blobAnswers = [{}, { delayMs: 200 }];
    void ann.services.attachments.send(bob.did, [pdf(bytesOfSize(10 * FILE_UPLOAD_CHUNK_BYTES))]);
    await eventually(() => expect(uploads()).toBe(before + 2));
    await stop(rowOf(ann, bob)!.id);
    // Files are sent in order. So when the next file has arrived, the one whose upload was stopped will never arrive.
    await ann.services.attachments.send(bob.did, [pdf(bytesOfSize(10), 'next.pdf')]);
    await eventually(() => expect(messageContent(rowOf(bob, ann)!).media?.name).toBe('next.pdf'));
    // Two chunks of the stopped file and the only one of `next.pdf`. If the upload had gone on,
    // there would be more than 3.
    expect(uploads()).toBe(before + 3);
    // Empties Bob's chats. Otherwise the `next.pdf` of the first round would satisfy the wait in
    // the second round before anything new had arrived.
    bob.store.set('conversations', {});
  }
  expect((await ann.disk.app.getMany({ prefix: 'halvex_media_outbox_v1' })).size).toBe(1);
});

test('if the gateway refuses a file, the reason is shown and the user can send it again without choosing it again', async () => {
  const [ann, bob] = await twoFriends();
  ann.store.set('contacts', [person(bob.did, 'Bob', { expireAfterSec: 30 })]);
  ann.store.set('activeContactDid', bob.did);
  // Room for one chunk's size, while the file needs two, so the gateway cannot take all of it.
  gateway().settings.blobQuotaBytes = FILE_UPLOAD_CHUNK_BYTES;
  await ann.services.attachments.send(bob.did, [pdf(bytesOfSize(2 * FILE_UPLOAD_CHUNK_BYTES))]);
  await eventually(() => expect(rowOf(ann, bob)?.status).toBe('failed'));
  const failed = rowOf(ann, bob)!;
  const error = translate('gatewayErr.ownFilesFull');
  expect(messageContent(failed).pendingMedia).toMatchObject({ state: 'failed', error });
  // The timer of a disappearing message begins when the message is sent.
  expect(failed.expireAt).toBeUndefined();

  gateway().settings.blobQuotaBytes = 10 * FILE_UPLOAD_CHUNK_BYTES;
  const sentAt = Date.now();
  // Only the failed row is passed, not the file, so the content has to come from what the app
  // kept.
  await ann.services.messageSender.handleResend(failed);
  await eventually(() => expect(messageContent(rowOf(bob, ann)!).media?.size).toBe(2 * FILE_UPLOAD_CHUNK_BYTES));
  // The same id shows that the failed row itself was sent again, not a second one beside it.
  expect(rowOf(ann, bob)).toMatchObject({ id: failed.id, expireAt: expect.any(Number) });
  // A timer of 30 seconds that starts with the second sending ends at about `sentAt + 30_000`. The
  // limit leaves one second to spare.
  expect(rowOf(ann, bob)!.expireAt).toBeGreaterThan(sentAt + 29_000);
});

test('files reach the chat in which they were chosen, in order, and one that cannot be sent does not hold up the others', async () => {
  const [ann, bob] = await twoFriends();
  const cleo = await start('Cleo');
  ann.store.set('contacts', (all) => [...all, person(cleo.did, 'Cleo')]);
  ann.store.set('activeContactDid', bob.did);
  const page = new File(['<script>'], 'page.html', { type: 'text/html' });
  const files = ['a.pdf', 'b.pdf', 'c.pdf'].map((name) => pdf(bytesOfSize(5), name));
  // The page that cannot be sent is second, so two good files come after it and would be lost if
  // the first error ended the whole sending.
  const sending = ann.services.attachments.send(bob.did, [files[0]!, page, ...files.slice(1)]);
  // Changes the open chat while `send` is still running. The files must go to the chat given in
  // the call, not to the one that is open when they are ready.
  ann.store.set('activeContactDid', cleo.did);
  await sending;
  await eventually(() =>
    expect(bob.thread(ann.did).map((row) => messageContent(row).media?.name)).toEqual(['a.pdf', 'b.pdf', 'c.pdf']),
  );
  expect(ann.thread(cleo.did)).toEqual([]);
  expect(ann.toasts).toEqual([translate('mediaErr.badType')]);
});

test('after the upload of a file for a group, the message with the file is encrypted for the group’s members', async () => {
  const [ann] = await twoFriends();
  ann.store.set('contacts', (all) => [...all, person(GROUP_DID, 'Us', { isGroup: true })]);
  ann.store.set('groups', [{ id: GROUP_DID, name: 'Us', members: [ann.did, BEA], createdBy: ann.did } as GroupRecord]);
  const built: string[] = [];
  // Stands in for the group encryption and records each text that it is asked to encrypt. The
  // other functions do nothing.
  ann.services.features.outbound.groups = {
    buildGroupFanout: async (_id, text) => {
      built.push(text);
      return { recipients: [BEA], fanout: { type: 'GROUP_FANOUT', sender_did: ann.did } };
    },
    sendAgain: async () => {},
    flushSenderKeys: async () => {},
    askAgain: async () => {},
    drainDecryptRetries: async () => {},
  };
  await ann.services.attachments.send(GROUP_DID, [pdf(bytesOfSize(10))]);
  // The whole list is compared. If a text without the finished file had been encrypted first, the
  // list would begin with undefined and never match.
  await eventually(() => expect(built.map((text) => messageContent({ text }).media?.name)).toEqual(['contract.pdf']));
});

test('a reaction to a file that is still being uploaded is sent after the file, and does not delay messages', async () => {
  const [ann, bob] = await twoFriends();
  gateway().switches.blobAnswers = [{ delayMs: 1_500 }];
  // `send` does not wait for the upload to finish: the answer takes 1.5 seconds, so the reaction
  // and the text below are sent while the file is still on its way.
  await ann.services.attachments.send(bob.did, [pdf(bytesOfSize(10))]);
  const file = rowOf(ann, bob)!;
  await createMessageActions({ ...ann, now: Date.now }).sendReaction(bob.did, file.id, '👍');
  await ann.services.messageSender.send(bob.did, { body: 'meanwhile' });
  // The text arrives first and alone. Had it waited for the file, Bob's chat would not pass
  // through a state with just one row.
  await eventually(() => expect(bob.thread(ann.did)).toHaveLength(1));
  await eventually(() =>
    expect(bob.thread(ann.did).find((row) => messageContent(row).media)?.reactions).toEqual([
      { emoji: '👍', dids: [ann.did] },
    ]),
  );
});
