/**
 * Three friends use their phones for an hour while the gateway lies: it invents answers to lookups, mixes up the copies of accounts, forges
 * friend requests, and has an account of its own, Mallory. It cannot read or write messages, so it tries to make a friend write to the
 * wrong person. `SEED=123` runs another random hour.
 */
import { expect, test, vi } from 'vitest';
import { createChance } from '../crypto/core/testing/chance';
import { writeLocal } from '../device/localStore';
import { randomHex } from '../foundation/bytes';
import { contactDisplayName, didFallbackName } from '../foundation/displayNames';
import type { Contact } from '../foundation/records';
import { setLocale } from '../foundation/translate';
import { createAccountPort } from '../messaging/contacts/accountPort';
import {
  awaitsAnswer,
  buildFriendRequestEnvelope,
  type FriendRequestAction,
} from '../messaging/contacts/friendRequests';
import { hasNamesake } from '../messaging/contacts/namesakes';
import { eventually } from '../messaging/testing/eventually';
import { person } from '../messaging/testing/fixtures';
import { testPeople } from '../messaging/testing/testPeople';
import type { TestUser } from '../messaging/testing/testUser';
import { encodeProfileControl } from '../protocol/controlMessage';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createAccountCopy } from '../vault/accountCopy';
import { CONTACT_LIST_DUE_KEY } from '../vault/signIn';
import { createFriendActions } from './actions/friendActions';
import { searchFriend } from './friends/friendSearch';

const MINUTE_MS = 60_000;
const FRIEND_NAMES = ['Ann', 'Ben', 'Cal'] as const;

const { gateway, start } = testPeople({ lookupsPerMinute: 100_000 });

const nameOf = (contact: Contact) => contactDisplayName(contact);
/** The name above a chat, and whether the app warns that this may be somebody else with the same name. */
function headOf({ store }: TestUser, contact: Contact) {
  const name = nameOf(contact);
  const isWarned = name.startsWith('~') || hasNamesake(store.get(), contact.did, name);
  return { name, isWarned };
}

test('a gateway that lies for an hour cannot make a message reach anybody but the person whose name is above the chat', async () => {
  const seed = Number(process.env.SEED ?? 1);
  const chance = createChance(seed);
  let time = Date.now();
  const now = () => time;
  setLocale('en');
  const enter = async (name: string, options = {}) => {
    const user = await start(name, { now, ...options });
    user.services.friendActions = createFriendActions(user);
    return user;
  };
  const people = await Promise.all([...FRIEND_NAMES, 'Mallory'].map((name) => enter(name)));
  const mallory = people[3]!;
  /**
   * The phones of all people, including phones that were replaced by new ones, because messages that arrived there are not on the new
   * phone.
   */
  const phones = [...people];
  const friends = () => people.slice(0, 3);
  for (const user of friends())
    user.store.set(
      'contacts',
      friends().flatMap(({ did, name }) => (did === user.did ? [] : person(did, name))),
    );

  /** Picks the name of one of the friends, or a fake name that looks like one. */
  const aName = () => chance.pick([...FRIEND_NAMES, 'Веn', 'ann ']);
  const aPerson = () => chance.pick(people);
  const honest = globalThis.fetch;
  /** All copies of accounts that were stored at the gateway, including that of the gateway's own account, Mallory. */
  const copies: string[] = [];
  vi.stubGlobal('fetch', async (url: string, options?: RequestInit) => {
    const path = new URL(url).pathname;
    const lies = chance.below(4) > 0;
    if (path.startsWith('/quorid/vault/people')) {
      if (options?.method === 'POST') copies.push(JSON.parse(String(options.body)).sealed);
      else if (lies && chance.below(2)) return Response.json({ rev: 1 + chance.below(9), sealed: chance.pick(copies) });
      else if (lies) return Response.json({ error: 'none' }, { status: 404 });
    } else if (path.startsWith('/quorid/') && lies) {
      const entry = { did: aPerson().did, quor_id: aName().trim().toLowerCase(), nickname: aName(), avatar: '🙂' };
      return Response.json({ found: chance.below(5) > 0, ...entry });
    } else if (path.startsWith('/prekeys/') && lies)
      return honest(url.replace(/did(:|%3A)quor(:|%3A)[0-9a-f]+/i, encodeURIComponent(aPerson().did)), options);
    return honest(url, options);
  });

  const copyOf = (user: TestUser) =>
    createAccountCopy({
      port: createAccountPort(user),
      running: () => ({ did: user.did, exportPrivateKey: user.services.session!.crypto.exportPrivateKey }),
      makePhraseCopy: async () => false,
      mayGiveUpPeople: async () => false,
      tellOldPeople() {},
      tellTooManyPeople() {},
      takeHandle() {},
      isInUse: () => true,
    });

  /** Makes the lying gateway send a forged friend request, acceptance or decline in a random person's name. */
  function forgeRequest(to: TestUser) {
    const action = chance.pick<FriendRequestAction>(['req', 'accept', 'decline']);
    const [nickname, quorId] = [aName(), aName().toLowerCase()];
    const request = { action, senderDid: aPerson().did, recipientDid: to.did, nickname, avatarEmoji: '🙂', quorId };
    const delivery = { envelope: buildFriendRequestEnvelope(request), relayed_at: time, delivery_id: randomHex() };
    to.services.session!.gateway.injectIncoming(delivery as never);
  }

  let written = 0;
  /** What the friends do in the app, without knowing that the gateway lies. */
  const uses = {
    async write(user: TestUser) {
      const contact = chance.pick(user.store.get().contacts);
      if (!contact) return;
      const body = JSON.stringify({ n: ++written, from: user.name, ...headOf(user, contact) });
      await user.services.messageSender.send(contact.did, { body });
    },
    async search(user: TestUser) {
      let found: Awaited<ReturnType<ReturnType<typeof searchFriend>['next']>>['value'] | undefined;
      const text = `@${chance.pick(FRIEND_NAMES).toLowerCase()}`;
      for await (found of searchFriend(user.services.quorIdService, text, { did: user.did, quorId: user.name }));
      if (found?.status === 'found')
        await user.services.friendActions.sendFriendRequest(found.peer.did, found.peer.nickname);
    },
    async answer(user: TestUser) {
      const request = user.store.get().friendReqs.find(awaitsAnswer);
      if (request) await user.services.friendActions.acceptFriend(request.did);
    },
    async rename(user: TestUser) {
      await user.services.peerSignals.broadcastProfile();
    },
    async changePhone(user: TestUser) {
      if (chance.below(3)) return;
      const seedHex = await user.services.session!.crypto.exportPrivateKey();
      await copyOf(user).sync();
      user.close();
      const phone = await enter(user.name, { seedHex });
      writeLocal(CONTACT_LIST_DUE_KEY, '1');
      await copyOf(phone).sync();
      const arrived = await phone.services.contactStore.loadContacts();
      // If the gateway sends a copy of the account without any friends, the user notices that, and loads the account again until the right
      // copy comes. Strangers who wrote meanwhile are contacts, but no friends.
      const hasFriends = arrived.some(({ unconfirmed }) => !unconfirmed);
      phone.store.set('contacts', hasFriends ? arrived : user.store.get().contacts);
      people[people.indexOf(user)] = phone;
      phones.push(phone);
    },
  };

  for (const user of friends()) await copyOf(user).sync();
  for (let minute = 0; minute < 60; minute++) {
    time += MINUTE_MS;
    await gateway().advance(MINUTE_MS);
    for (const user of friends()) {
      forgeRequest(user);
      await uses[
        chance.pick(['write', 'write', 'write', 'write', 'search', 'answer', 'rename', 'changePhone'] as const)
      ](user);
    }
    // Mallory accepts every friend request, and sends random names to her friends.
    await uses.answer(mallory);
    for (const { did } of mallory.store.get().contacts)
      await mallory.services.sendControl(did, encodeProfileControl(aName()));
  }

  vi.stubGlobal('fetch', honest);
  for (const user of people) user.services.outboxSync.scheduleOutboxFlush();
  const arrived = () =>
    phones.flatMap((user) =>
      Object.values(user.store.get().conversations)
        .flat()
        .filter(({ isSelf, isSystem }) => !isSelf && !isSystem)
        .map(({ text }) => ({ reader: user, ...JSON.parse(decodeEnvelope(text).body) })),
    );
  await eventually(() => expect(arrived().length).toBeGreaterThan(20));
  const isTheirs = (name: string, reader: TestUser) => name === reader.name || name === didFallbackName(reader.did);
  const misled = arrived().filter(({ reader, name, isWarned }) => !isTheirs(name, reader) && !isWarned);
  expect(
    misled.map(({ reader, ...text }) => ({ ...text, reader: reader.name })),
    `SEED=${seed}`,
  ).toEqual([]);
});
