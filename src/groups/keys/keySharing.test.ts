/**
 * Two tabs write to a group at random while people leave it, readers cannot be reached, and pages are closed. In the end, Bob must be able
 * to decrypt all messages that were sent to him, without having to request a key. `SEED=123` repeats one schedule, `SCHEDULES=500` plays
 * 500 new ones.
 */
import { expect, test, vi } from 'vitest';
import type { GroupCiphertext, TaskName } from '../../crypto/actions';
import { createCryptoEngine } from '../../crypto/core/CryptoEngine';
import { curvesReady } from '../../crypto/core/curves';
import type { Chance } from '../../crypto/core/testing/chance';
import { ENGINE_TASKS } from '../../crypto/engineTasks';
import { createStateStore } from '../../crypto/stateStore';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { randomBytes } from '../../foundation/bytes';
import type { Did, GroupRecord } from '../../foundation/records';
import { knownClock, messagingStore } from '../../messaging/testing/fixtures';
import type { GroupDeps } from '../groupServices';
import { playSchedules } from '../testing/playSchedules';
import { createKeySharing } from './keySharing';

const TEST_GROUP_ID = 'did:quor:group:0011223344556677';
const [BOB, CAL] = ['b', 'c'].map((digit) => `did:quor:${digit.repeat(32)}`) as [Did, Did];
const RANDOM_ACTIONS_PER_KEY_SHARING_TEST_RUN = 200;

const soon = (chance: Chance) => new Promise((then) => setTimeout(then, chance.below(3)));

function person(name: string) {
  const engine = createCryptoEngine({ random: randomBytes, now: Date.now });
  const { did }: { did: Did } = JSON.parse(engine.generate_identity(name));
  return { engine, did };
}

async function run(chance: Chance, log: string[]): Promise<void> {
  await curvesReady;
  const [ann, bob] = [person('Ann'), person('Bob')];
  const kv = createMemoryKv();
  const records = createStateStore({ kv: createMemoryKv(), subtle: crypto.subtle, now: Date.now });
  await records.claim('tab', 0);
  const store = messagingStore({ myIdentity: { did: ann.did, nickname: 'Ann', createdAt: 0 } });
  let epoch = 1;
  let isBobThere = false;
  const group = (): GroupRecord => ({
    ...{
      id: TEST_GROUP_ID,
      name: 'Lab',
      members: [ann.did, BOB, CAL],
      createdBy: ann.did,
      createdAt: 0,
      bannedDids: [],
    },
    ...{ epoch, protocolVersion: 1, muteAll: false },
  });
  store.set('groups', [group()]);

  function openTab() {
    const page = { isClosed: false };
    const isOpen = async () => {
      await soon(chance);
      if (page.isClosed) await new Promise(() => {});
    };
    const task = async <K extends TaskName>(name: K, payload: Parameters<(typeof ENGINE_TASKS)[K]>[1]) => {
      await isOpen();
      const result = ENGINE_TASKS[name]({ engine: ann.engine, term: null, spkRotatedAt: 0 }, payload, Date.now());
      await isOpen();
      return result;
    };
    const session = {
      crypto: {
        groupSenderDistribution: (groupId: string) => task('GROUP_SENDER_DISTRIBUTION', { groupId }),
        groupAdvanceEpoch: (groupId: string, next: number, from: string) =>
          task('GROUP_ADVANCE_EPOCH', { groupId, epoch: next, from }),
        groupEncrypt: (groupId: string, plaintext: string) => task('GROUP_ENCRYPT', { groupId, plaintext }),
        seal: records.seal,
        unseal: records.unseal,
      },
    };
    const services = { session, groupLogs: { whenRead: async () => {}, logged: group, seqOf: () => 1 } };
    const postman = {
      isReady: () => !page.isClosed,
      pauseFor: () => 20,
      tryAgain: () => true,
      async sendToEach(dids: readonly Did[], text: string) {
        await isOpen();
        const reached = dids.filter((did) => did !== BOB || isBobThere);
        if (reached.includes(BOB)) bob.engine.group_accept_distribution(JSON.stringify(JSON.parse(text).distribution));
        return reached;
      },
    };
    const update: typeof kv.updateMany = async (...change) => {
      await isOpen();
      await kv.updateMany(...change);
    };
    const deps = { store, services, kv: { ...kv, updateMany: update }, now: Date.now, clock: knownClock(Date.now) };
    const sharing = createKeySharing(deps as unknown as GroupDeps, postman);
    return {
      sharing,
      end() {
        page.isClosed = true;
        sharing.stop();
      },
    };
  }

  const tabs = [openTab(), openTab()];
  const sent: GroupCiphertext[] = [];
  /** Encrypts a message in the same way as the app does for all members of a group. */
  async function write({ sharing }: (typeof tabs)[number]): Promise<void> {
    const before = epoch;
    const sk = await sharing.encrypt(TEST_GROUP_ID, `text ${sent.length}`);
    expect(Number(sk.epoch)).toBeGreaterThanOrEqual(before);
    expect(await sharing.readersOf(TEST_GROUP_ID, sk)).toEqual([BOB, CAL]);
    sent.push(sk);
  }
  const steps: readonly [weight: number, name: string, (at: number) => unknown][] = [
    [9, 'writes', (at) => void write(tabs[at]!)],
    [2, 'writes and waits', (at) => Promise.race([write(tabs[at]!), new Promise((then) => setTimeout(then, 100))])],
    [2, 'hands keys over', (at) => void tabs[at]!.sharing.finish()],
    [
      2,
      'ends',
      (at) => {
        tabs[at]!.end();
        tabs[at] = openTab();
        void tabs[at].sharing.finish();
      },
    ],
    [
      4,
      'hears that somebody left',
      () => {
        epoch++;
        store.set('groups', [group()]);
      },
    ],
    [
      2,
      'has Bob come or go',
      () => {
        isBobThere = !isBobThere;
      },
    ],
  ];
  const drawn = steps.flatMap((one) => Array.from({ length: one[0] }, () => one));
  for (let i = 0; i < RANDOM_ACTIONS_PER_KEY_SHARING_TEST_RUN; i++) {
    const [at, [, name, act]] = [chance.below(tabs.length), chance.pick(drawn)];
    log.push(`${at} ${name}`);
    await act(at);
    if (chance.below(2)) await soon(chance);
  }
  for (const tab of tabs) tab.end();
  isBobThere = true;
  const last = openTab();
  await last.sharing.finish();
  last.end();
  const opened = sent.map((sk) => bob.engine.group_decrypt(JSON.stringify(sk)));
  expect(opened).toHaveLength(sent.length);
  expect(JSON.stringify([...(await kv.getMany({ prefix: '' as never }))])).not.toContain('"signer"');
}

test('group members can decrypt all messages that were sent to them, while two tabs of the sender change the keys', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await playSchedules(run, () => {});
}, 3_600_000);
