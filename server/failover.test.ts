/*
 * Puts an earlier state of the database back under two running gateways and checks that clients
 * still get what comes later. Ann and Bob connect to different gateways, so what one writes has to
 * cross over to reach the other. The group tests share `loseChange`, after which Bob has seen a
 * change that the database no longer has. Without a Postgres URL, the tests are skipped.
 */
import { expect, inject, test } from 'vitest';
import { groupIdOf } from '../src/protocol/groups/groupId';
import { startFragileHost } from './testing/fragileHost';
import { commit, founding } from './testing/groupCommits';
import { connectTestClient, testEnvelope } from './testing/testClient';

test.runIf(inject('postgresUrl'))(
  'a client that stays connected while the database fails over gets all new messages',
  async () => {
    const host = await startFragileHost({});
    const [a, b] = host.gateways;
    const ann = await connectTestClient(a!.origin),
      bob = await connectTestClient(b!.origin);
    const texts = () => bob.mail().map(({ envelope }) => (envelope as { text?: string }).text);
    const write = async (text: string) => {
      ann.relay(testEnvelope(ann.did, bob.did, { text }));
      await ann.receipt();
    };
    await write('before');
    await expect.poll(texts).toContain('before');
    await bob.receipt(bob.mail().map((m) => m.delivery_id!));
    const restore = await host.backUp();
    // Written after the backup, so Bob gets these five, but the restored database knows nothing of
    // them.
    for (let i = 0; i < 5; i++) await write(`lost ${i}`);
    await expect.poll(texts).toContain('lost 4');
    await bob.receipt(bob.mail().map((m) => m.delivery_id!));
    await restore();
    await write('new 1');
    await write('new 2');
    await expect.poll(texts, { timeout: 25_000 }).toEqual(expect.arrayContaining(['new 1', 'new 2']));
    // `arrayContaining` would accept duplicates too, so this makes sure that each new message came
    // once.
    expect(texts().filter((t) => t!.startsWith('new'))).toHaveLength(2);
  },
);

/** Creates a group with Ann and Bob. Then the database loses the last change of this group, as after a failover. */
async function loseChange() {
  const host = await startFragileHost({});
  const [a, b] = host.gateways;
  const ann = await connectTestClient(a!.origin),
    bob = await connectTestClient(b!.origin);
  const ferns = groupIdOf(ann.did, 'r');
  // Commits are told apart by their payload, because after a restore two of them can have the same
  // number.
  const hear = (payload: string) => bob.next('GROUP_COMMIT', ({ data }) => data.payload_hex === payload);
  const rename = async (name: string) => hear(await commit(ann, ferns, { kind: 'rename', name }));
  const founded = await commit(ann, ferns, founding([bob.did]));
  await hear(founded);
  const restore = await host.backUp();
  await rename('Lost');
  await restore();
  return { founded, hear, rename };
}

test.runIf(inject('postgresUrl'))(
  'after the database lost a change of a group, members get the next change, although it has the same number',
  async () => {
    const { rename } = await loseChange();
    // The founding commit has number 1 and the lost rename had 2, so the next rename gets 2 again.
    expect((await rename('Mosses')).data.seq).toBe(2);
  },
);

test.runIf(inject('postgresUrl'))(
  'members learn that the database lost a change of their group, so that their apps can hand it in again',
  async () => {
    const { founded, hear } = await loseChange();
    // `loseChange` already waited for this commit once, before the restore. Here Bob has to hear
    // it after the restore.
    await hear(founded);
  },
);
