/** Tests what an attacker can read who has recorded all traffic of the gateway, and later copies a user's whole disk. */
import { expect, test } from 'vitest';
import { createCryptoEngine } from '../crypto/core/CryptoEngine';
import { curvesReady } from '../crypto/core/curves';
import { createStateStore } from '../crypto/stateStore';
import { randomBytes } from '../foundation/bytes';
import { forEachInParallel } from '../foundation/forEachInParallel';
import type { Fields } from '../foundation/readers';
import type { GroupId } from '../foundation/records';
import type { TestDisk, TestUser } from '../messaging/testing/testUser';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import {
  createGroupSeenByAll,
  didsOf,
  eventually,
  groupOf,
  peopleInGroups,
  seesGroup,
  texts,
  write,
} from './testing/people';

const people = peopleInGroups();
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));
const DAY_MS = 86_400_000;
const TEST_MESSAGES_SENT_PER_GROUP_KEY = 250;

/**
 * A thief who has copied this disk, and collects all keys on it. Encrypted records are opened too, because the key for them is on the
 * same disk.
 */
async function thiefOf({ app, crypto: keys }: TestDisk) {
  await curvesReady;
  const deps = { random: randomBytes, now: Date.now };
  const store = createStateStore({ kv: keys, subtle: crypto.subtle, now: Date.now });
  const { identity, sessions } = await store.load();
  const owner = createCryptoEngine(deps);
  owner.load_identity(identity!);
  owner.import_sessions(sessions!);
  const distributions = new Map<string, Fields>();

  async function search(value: unknown): Promise<void> {
    if (typeof value === 'string') {
      const text = (await store.unseal(value)) ?? '';
      if (/^[[{]/.test(text)) await search(JSON.parse(text));
    } else if (typeof value === 'object' && value !== null && !(value instanceof CryptoKey)) {
      const fields = value as Fields;
      if (fields.chain && fields.identity_key) distributions.set(JSON.stringify(fields), fields);
      for (const field of Object.values(fields)) await search(field);
    }
  }
  for (const kv of [app, keys])
    for (const value of (await kv.getMany({ prefix: '' as never })).values()) await search(value);

  return {
    inTheClear: JSON.stringify([...(await app.getMany({ prefix: '' as never }))]),
    async read(groupId: GroupId): Promise<string[]> {
      const { frames } = people.gateway();
      for (const { action, data } of frames)
        if (action === 'Relay')
          try {
            await search(owner.decrypt(JSON.stringify(data.envelope ?? data)));
          } catch {}
      await search(JSON.parse(owner.group_sender_distribution(groupId)));
      const engines = [
        owner,
        ...[...distributions.keys()].map((distribution) => {
          const engine = createCryptoEngine(deps);
          engine.generate_identity('Eve');
          engine.group_accept_distribution(distribution);
          return engine;
        }),
      ];
      const fanouts = frames.flatMap(({ action, data }) =>
        action === 'RelayFanout' ? JSON.stringify((data.envelope as { sk: unknown }).sk) : [],
      );
      const opened = fanouts.flatMap((sk) =>
        engines.flatMap((engine) => {
          try {
            return decodeEnvelope(engine.group_decrypt(sk)).body;
          } catch {
            return [];
          }
        }),
      );
      return [...new Set(opened)];
    },
  };
}

const say = (user: TestUser, lab: GroupId, from: number) =>
  forEachInParallel(
    10,
    Array.from({ length: TEST_MESSAGES_SENT_PER_GROUP_KEY }, (_, i) => `${user.name} no ${from + i}`),
    (body) => write(user, lab, body),
  );
/** The names of the records for this group in the crypto worker's database. */
const inWorker = async ({ disk }: TestUser, lab: GroupId) =>
  [...(await disk.crypto.getMany({ prefix: 'sessions:' })).keys()].filter((key) => key.includes(lab));
const sentIn = (user: TestUser) =>
  people
    .gateway()
    .frames.flatMap(({ did, action, data }) =>
      did === user.did && action === 'RelayFanout' ? (data.envelope as { sk: { chain_id: string } }).sk.chain_id : [],
    );

test("a thief who copies a user's disk can decrypt only the last 200 group messages of each key, and none of a key that was replaced weeks before", async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal]);
  await write(bob, lab, 'Bob no 0');
  await say(ann, lab, 0);
  await cal.services.groupActions.leaveGroup(lab);
  await seesGroup(ann, lab, { members: didsOf(ann, bob) });
  await say(ann, lab, TEST_MESSAGES_SENT_PER_GROUP_KEY);
  for (const one of [ann, bob])
    await eventually(() => expect(texts(one, lab)).toHaveLength(2 * TEST_MESSAGES_SENT_PER_GROUP_KEY + 1));
  await ann.services.conversationActions.clearChatLocal(lab);
  await ann.services.stateSaver.save();
  await eventually(async () => expect((await thiefOf(ann.disk)).inTheClear).not.toContain(' no '));

  const chains = sentIn(ann);
  expect(new Set(chains).size).toBe(2);
  const sent = people.gateway().frames.filter(({ did, action }) => did === ann.did && action === 'RelayFanout');
  expect(sent.length).toBeGreaterThanOrEqual(2 * TEST_MESSAGES_SENT_PER_GROUP_KEY);
  const opened = await (await thiefOf(ann.disk)).read(lab);
  expect(opened.filter((text) => text.startsWith('Bob'))).toEqual([]);
  expect(opened).toHaveLength(400);

  ann.close();
  const later = 45 * DAY_MS;
  await people.gateway().advance(later);
  const again = await people.start('Ann', { disk: ann.disk, now: () => Date.now() + later });
  await again.connect();
  await eventually(async () => expect(await (await thiefOf(ann.disk)).read(lab)).toHaveLength(200));
  expect(groupOf(again, lab)?.members).toHaveLength(2);
});

test("a thief who copies a user's disk can decrypt no messages of a group that the user left weeks before", async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(bob, 'Lab', [ann, cal]);
  for (const one of [ann, bob]) await write(one, lab, one.name);
  for (const one of [ann, bob, cal]) await eventually(() => expect(texts(one, lab).sort()).toEqual(['Ann', 'Bob']));
  expect(await inWorker(ann, lab)).not.toEqual([]);
  await ann.services.groupActions.leaveGroup(lab);
  await eventually(async () => expect(await inWorker(ann, lab)).toEqual([]));
  // Ann's own key is kept, because Bob may still have to read her message on another device. Bob's key arrived in an envelope, and is
  // gone from Ann's disk once the app has saved the envelope's effect.
  await eventually(async () => expect(await (await thiefOf(ann.disk)).read(lab)).toEqual(['Ann']));

  // A removed member can keep the chat. Its keys are deleted together with the chat.
  await bob.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await seesGroup(cal, lab, { members: [] });
  cal.services.groupKeys.afterLogin();
  expect(await inWorker(cal, lab)).not.toEqual([]);
  await cal.services.conversationActions.deleteConversationLocal(lab);
  cal.services.groupKeys.afterLogin();
  await eventually(async () => expect(await inWorker(cal, lab)).toEqual([]));

  await seesGroup(bob, lab, { members: [bob.did] });
  ann.close();
  const later = 45 * DAY_MS;
  await people.gateway().advance(later);
  const again = await people.start('Ann', { disk: ann.disk, now: () => Date.now() + later });
  await again.connect();
  await eventually(async () => expect(await (await thiefOf(ann.disk)).read(lab)).toEqual([]));
});

test('a group message that is being encrypted while its writer leaves the group does not create a new key', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(bob, 'Lab', [ann]);
  const { crypto } = ann.services.session!;
  const { groupEncrypt } = crypto;
  let encrypt: (() => Promise<unknown>) | undefined;
  crypto.groupEncrypt = (...text) =>
    new Promise((done, fail) => {
      encrypt = () => groupEncrypt(...text).then(done, fail);
    });
  void write(ann, lab, 'Ann');
  await eventually(() => expect(encrypt).toBeDefined());
  await ann.services.groupActions.leaveGroup(lab);
  await Promise.race([ann.services.groupKeys.forget(lab), pause(300)]);
  await encrypt!();
  await eventually(async () => expect(await inWorker(ann, lab)).toEqual([]));
});
