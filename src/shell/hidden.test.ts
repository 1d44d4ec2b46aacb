/**
 * Bob hides that he is online. A friend, a stranger and a blocked member of his group send him everything that apps can send. His app must
 * not reveal to the last two by an answer that he is there.
 */
import { expect, test, vi } from 'vitest';
import { deviceSettings } from '../device/deviceSettings';
import type { Did } from '../foundation/records';
import type { RelayEnvelope } from '../gateway/wire';
import { createGroupSeenByAll, eventually, goOffline, goOnline, peopleInGroups } from '../groups/testing/people';
import { buildFriendRequestEnvelope } from '../messaging/contacts/friendRequests';
import { confirmContact } from '../messaging/contacts/isConfirmedPeer';
import type { TestUser } from '../messaging/testing/testUser';
import { parsePeerControl } from '../protocol/controlMessage';
import { publishPresence } from './session/publishPresence';
import { addFeatures } from './testing/addFeatures';
import { allExamples } from './testing/examples';

const people = peopleInGroups();

/**
 * Collects the kinds of all messages and signals that `user` receives from `from`. For those that the user's app cannot decrypt, only the
 * type of the envelope is collected.
 */
function receivedKinds(user: TestUser, from: Did) {
  const notes: string[] = [];
  const { session, inboundDispatcher } = user.services;
  const { decrypt } = session!.crypto;
  session!.crypto.decrypt = async (envelope, rank) => {
    const opened = await decrypt(envelope, rank);
    const kind = () => parsePeerControl(opened.text)?.kind ?? (JSON.parse(opened.text) as { kind: string }).kind;
    if (envelope.sender_did === from) notes.push(opened.isSessionReset ? 'new session' : kind());
    return opened;
  };
  session!.gateway.onIncomingMessage((delivery) => {
    const { type, sender_did } = delivery.envelope;
    if (sender_did === from) notes.push(type);
    return inboundDispatcher(delivery);
  });
  return notes;
}

test('if a user hides that they are online, strangers and blocked people cannot find out by sending messages of any kind', async () => {
  vi.stubGlobal('RTCPeerConnection', class {});
  Object.assign(document, { querySelectorAll: () => [] });
  const [ann, bob, mal] = await people.friends('Ann', 'Bob', 'Mal');
  const sam = await people.start('Sam');
  await sam.connect();
  addFeatures(bob);
  const group = await createGroupSeenByAll(ann, 'Lab', [bob, mal]);
  for (const user of [ann, bob, mal]) await user.services.messageSender.send(group, { body: 'hello' });
  await eventually(() => expect(bob.thread(group).filter(({ isSystem }) => !isSystem)).toHaveLength(3));
  bob.store.set('contacts', (all) => all.filter(({ did }) => did !== mal.did));
  bob.store.set('blockedPeers', [{ did: mal.did, name: 'Mal' }]);
  deviceSettings.presenceMode.set('hidden');
  publishPresence(bob.store.get(), bob.services.session!.gateway);
  const keys = async () => (await fetch(`${people.gateway().origin}/prekeys/${bob.did}`)).text();
  const before = await keys();

  const notes = new Map([ann, mal, sam].map((user) => [user, receivedKinds(user, bob.did)]));
  async function sendAll(writer: TestUser) {
    const { crypto, gateway } = writer.services.session!;
    const named = { writer, reader: bob.did, other: ann.did, postId: 'mom_1', msgId: bob.thread(group)[0]!.id };
    const texts = allExamples({ ...named, group: writer === sam ? 'did:quor:group:0' : group });
    const envelopes: RelayEnvelope[] = [];
    for (const text of texts) envelopes.push({ ...(await crypto.encrypt(bob.did, text)), notify: false });
    const addressed = { sender_did: writer.did, recipient_did: bob.did };
    envelopes.push({ ...addressed, type: 'MESSAGE', id: `unreadable ${writer.did}`, notify: false });
    envelopes.push(await crypto.resetSession(bob.did, 'MANUAL'));
    const request = { action: 'req', senderDid: writer.did, recipientDid: bob.did } as const;
    if (writer === sam)
      envelopes.push(buildFriendRequestEnvelope({ ...request, nickname: 'Sam', avatarEmoji: 'x', quorId: 'sam' }));
    await Promise.all(envelopes.map((envelope) => gateway.sendEnvelopeAndWait(envelope)));
  }
  for (const writer of [sam, mal, ann]) await sendAll(writer);
  bob.store.set('activeContactDid', ann.did);
  bob.services.peerSignals.notifyTypingActivity();
  // Ann, a friend of Bob, was the last of the three to send anything. So once Bob's app has answered her, any answers to the stranger and
  // the blocked member would have arrived, too.
  await eventually(() => expect(notes.get(ann)).toContain('new session'));
  goOffline(bob);
  for (const writer of [sam, mal, ann]) await writer.services.messageSender.send(bob.did, { body: 'there?' });
  goOnline(bob);
  const ticks = () => notes.get(ann)!.filter((kind) => kind === 'delivered').length;
  const ticksBefore = ticks();
  await eventually(() => expect(ticks()).toBeGreaterThan(ticksBefore));
  const kindsFor = (user: TestUser) => [...new Set(notes.get(user))].sort();
  await eventually(() => expect(kindsFor(mal)).toEqual(expect.arrayContaining(['group_missed', 'group_sk_dist'])));
  expect(kindsFor(ann)).not.toContain('typing');
  // The blocked member still gets keys and missed messages of the group. Without them, he could not read the group.
  expect(kindsFor(mal)).toEqual(['MESSAGE', 'group_missed', 'group_sk_dist']);
  expect(kindsFor(sam)).toEqual([]);
  expect(await keys()).toBe(before);

  bob.store.set('contacts', (all) => confirmContact(all, sam.did, { name: 'Sam', avatarEmoji: 'x' }));
  await eventually(() => expect(kindsFor(sam)).toEqual(expect.arrayContaining(['delivered', 'new session'])));
  expect(await keys()).toBe(before);
  deviceSettings.presenceMode.set('mutual');
  await eventually(async () => expect(await keys()).not.toBe(before));
});
