/**
 * A gateway loses messages between two friends and in a group at random, even some that are sent again, while the reader opens and closes
 * the chats and restarts the page. `SEED=123` repeats one random simulation, `SCHEDULES=50` runs 50 new ones.
 */
import { expect, test, vi } from 'vitest';
import type { Chance } from '../crypto/core/testing/chance';
import type { Did } from '../foundation/records';
import type { InboundDelivery } from '../gateway/wire';
import type { TestUser } from '../messaging/testing/testUser';
import { createGroupSeenByAll, eventually, peopleInGroups, texts, write } from './testing/people';
import { playSchedules } from './testing/playSchedules';

const people = peopleInGroups();
const RANDOM_ACTIONS_PER_MESSAGE_LOSS_TEST_RUN = 40;
/** An app sends the same missing message again only after ten seconds, so the test moves the clock by a little more. */
const TEST_CLOCK_ADVANCE_TO_ALLOW_MESSAGE_RESEND_MS = 11_000;

async function run(chance: Chance, log: string[]): Promise<void> {
  // Only Ann's clock reads this, at each call of `now`, so raising it later takes effect without a
  // restart.
  let aheadMs = 0;
  const ann = await people.start('Ann', { now: () => Date.now() + aheadMs });
  let bob = await people.start('Bob');
  for (const [one, other] of [
    [ann, bob],
    [bob, ann],
  ] as const)
    one.store.set('contacts', [{ did: other.did, name: other.name }]);
  await Promise.all([ann.connect(), bob.connect()]);
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  await bob.services.stateSaver.save();
  // `of` is the chat's id in Ann's app and `at` its id in Bob's. A group has the same id in both.
  const chats: readonly [of: Did, at: Did][] = [
    [bob.did, ann.did],
    [lab, lab],
  ];

  // `had` collects each text that Bob's app has ever shown, and `early` those that Ann saw
  // reported as delivered before that. Both outlive Bob's restarts.
  const [had, early] = [new Set<string>(), new Set<string>()];
  let dropsIn100 = 0;
  function watch(user: TestUser) {
    const { gateway } = user.services.session!;
    gateway.onIncomingMessage(async (delivery: InboundDelivery) => {
      const { envelope, delivery_id: id } = delivery;
      // At 70, the draws 0 to 69 drop the message; at 0, nothing is dropped. Envelopes with
      // `notify` set to false always pass and use up no draw.
      if (envelope.notify === false || chance.below(100) >= dropsIn100)
        return user.services.inboundDispatcher(delivery);
      log.push(`drops ${envelope.type}`);
      // The gateway is told that the lost message was saved, so it has no reason to deliver it
      // again. Only the apps themselves can repair the loss.
      gateway.confirmSaved(id ? [id] : []);
    });
    user.store.subscribe(() => {
      for (const [, did] of chats) for (const text of texts(user, did)) had.add(text);
    });
  }
  // Watching begins after the group is set up, so nothing from the setup is dropped.
  watch(bob);
  const sent = (did: Did) => ann.thread(did).filter(({ isSystem }) => !isSystem);
  ann.store.subscribe(() => {
    for (const [did] of chats)
      for (const [i, { status }] of sent(did).entries()) {
        // The index comes from `sent`, so this relies on `texts` listing the same rows in the same
        // order.
        const text = texts(ann, did)[i]!;
        if ((status === 'delivered' || status === 'read') && !had.has(text)) early.add(text);
      }
  });
  // Does what opening a chat does: the chat becomes the active one, its unread count is cleared
  // and a receipt may go out.
  function look(did: Did) {
    bob.store.set('activeContactDid', did);
    bob.store.set('inThread', true);
    bob.services.unread.clear(did);
    bob.services.unread.maybeSendReceiptForThread(did);
  }
  // Ann's app learns from Bob's profile that his app can notice missing messages and request them.
  await bob.services.peerSignals.sendProfileTo(ann.did);

  const written = new Map<Did, string[]>([
    [bob.did, []],
    [lab, []],
  ]);
  async function say(did: Did) {
    // Each call adds to the log before the next begins, so its length makes every text unique, as
    // the set `had` requires.
    const text = `text ${log.length}`;
    written.get(did)!.push(text);
    log.push(`${text}: ${await write(ann, did, text)}`);
  }
  for (let i = 0; i < RANDOM_ACTIONS_PER_MESSAGE_LOSS_TEST_RUN; i++) {
    const draw = chance.below(100);
    const [of, at] = chance.pick(chats);
    // Of 100 draws, 65 write, 10 change the loss rate, 10 open a chat, 5 leave it, 3 restart Bob
    // and 7 pause for under 300 ms.
    if (draw < 65) await say(of);
    else if (draw < 75) dropsIn100 = chance.pick([0, 70]);
    else if (draw < 85) look(at);
    else if (draw < 90) bob.store.set('inThread', false);
    else if (draw < 93) {
      log.push('Bob restarts');
      const { disk } = bob;
      bob.close();
      bob = await people.start('Bob', { disk });
      await bob.connect();
      // The restarted app has a new session and store, so the dropping and the recording must be
      // attached again.
      watch(bob);
    } else await new Promise((then) => setTimeout(then, chance.below(300)));
  }
  dropsIn100 = 0;
  aheadMs = TEST_CLOCK_ADVANCE_TO_ALLOW_MESSAGE_RESEND_MS;
  // With losses switched off, one more message in each chat follows whatever was lost last.
  for (const [did] of chats) await say(did);
  await eventually(() => {
    for (const [of, at] of chats) {
      // Looking again at each try lets receipts go out for messages that arrived since, without
      // which their status would not become `read`.
      look(at);
      expect(texts(bob, at)).toEqual(written.get(of));
      expect(sent(of).filter(({ status }) => status !== 'read')).toEqual([]);
    }
  });
  // Checked last, because a wrong report may happen at any time during the run.
  expect([...early], 'reported before they came').toEqual([]);
}

test('messages that a gateway loses are sent again until they arrive, and are not reported as delivered before that', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await playSchedules(run, people.endAll);
}, 3_600_000);
