/**
 * A friend, a group member, a stranger and a blocked person send Bob every kind of message and signal, changed at random. His gateway
 * changes its frames, too. Nothing may throw, be retried for ever, or change what does not belong to the sender. `CASES=20000` tries that
 * many of each, and reports what blocks the page for too long; `SEED=123` makes other random changes.
 */
import { readFileSync } from 'node:fs';
import sodium from 'libsodium-wrappers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createChance } from '../crypto/core/testing/chance';
import { includesDid } from '../foundation/did';
import { getCountdownInfo } from '../foundation/expiry';
import type { Contact, Did } from '../foundation/records';
import { createGroup, eventually, peopleInGroups } from '../groups/testing/people';
import { buildFriendRequestEnvelope } from '../messaging/contacts/friendRequests';
import { searchTextOf } from '../messaging/search/searchText';
import { person } from '../messaging/testing/fixtures';
import type { TestUser } from '../messaging/testing/testUser';
import { messagePreviewText } from '../messaging/wording/messagePreviewText';
import { chatListTimeLabel, clockTimeLabel, dayDividerLabel } from '../messaging/wording/timeLabels';
import { plainTextOf } from '../protocol/messageContent';
import { mentionRules, splitRichText } from '../thread/row/splitRichText';
import { addFeatures } from './testing/addFeatures';
import { changeAtRandom } from './testing/changeAtRandom';
import { allExamples, type Scene } from './testing/examples';
import { startLyingGateway } from './testing/lyingGateway';

const { CASES, SEED = '1' } = process.env;
const cases = Number(CASES ?? 60);
/**
 * Which part of a message these tests change at random: its text before encryption, the encrypted envelope, or a friend request, which is
 * never encrypted.
 */
const CORRUPTED_TEXT_SEALED_ENVELOPE_OR_OPEN_FRIEND_REQUEST = [
  ...Array<'text'>(8).fill('text'),
  'sealed',
  'open',
] as const;
type ChangedPart = (typeof CORRUPTED_TEXT_SEALED_ENVELOPE_OR_OPEN_FRIEND_REQUEST)[number];
const CORRUPTED_MESSAGES_SENT_IN_PARALLEL = 20;
const LONG_TEST_RUN_FAILS_IF_APP_FREEZES_LONGER_THAN_MS = 200;
const TEST_TIMEOUT_MS = CASES ? 36_000_000 : 240_000;

const people = peopleInGroups();

/**
 * Collects programming errors that the apps log. Log entries that match `own` are ignored, because they are about the sender's own app, and
 * harm only the sender.
 */
function watchFaults(own?: RegExp) {
  const faults: string[] = [];
  const whereOf = (error: Error) => error.stack?.split('\n').slice(0, 4).join(' | ');
  const isFault = (error: unknown) =>
    [TypeError, RangeError, SyntaxError, URIError].some((kind) => error instanceof kind) &&
    !/fetch failed/.test(String(error));
  for (const name of ['warn', 'error', 'info'] as const)
    vi.spyOn(console, name).mockImplementation((event, ...details) => {
      const error = details.find((one) => one instanceof Error) as Error | undefined;
      // Ignore log entries about timeouts, because they only mean that the machine is busy.
      if (own?.test(String(event)) || /timeout/.test(String(error))) return;
      if (isFault(error) || /trying again|come again/.test(String(event)))
        faults.push(`${event} ${error && whereOf(error)}`);
    });
  const onRejection = (error: Error) => void faults.push(`unhandled ${whereOf(error)}`);
  process.on('unhandledRejection', onRejection);
  onTestFinished(() => void process.off('unhandledRejection', onRejection));
  return faults;
}

/** The CPU time of this thread in milliseconds. Some systems only tell the CPU time of the whole process. */
function computedMs(): number {
  try {
    return Number(readFileSync('/proc/thread-self/schedstat', 'latin1').split(' ')[0]) / 1_000_000;
  } catch {
    const { user, system } = process.cpuUsage();
    return (user + system) / 1_000;
  }
}

/** The CPU time spent on checking signatures. In a real page the crypto worker does that, in a thread of its own. */
let verifiedMs = 0;
const pageMs = () => computedMs() - verifiedMs;
function watchSignatures() {
  const { crypto_sign_verify_detached: verify } = sodium;
  vi.spyOn(sodium, 'crypto_sign_verify_detached').mockImplementation((...given) => {
    const began = computedMs();
    const isTrue = verify(...given);
    verifiedMs += computedMs() - began;
    return isTrue;
  });
}

const JSON_TO_MEASURE_HOW_BUSY_MACHINE_IS = JSON.stringify(
  Array.from({ length: 50_000 }, (_, id) => ({ id, text: `text ${id}` })),
);
let quickestMs = Number.POSITIVE_INFINITY;
/** How many times longer a computation takes now than at its best, because other programs use the machine. */
function slowness(): number {
  const began = computedMs();
  for (let i = 0; i < 3; i++) JSON.parse(JSON_TO_MEASURE_HOW_BUSY_MACHINE_IS);
  const tookMs = Math.max(1, computedMs() - began);
  quickestMs = Math.min(quickestMs, tookMs);
  return tookMs / quickestMs;
}

/**
 * The longest time for which `work` let nothing else run. A page would freeze for that long. If other programs slow the machine down, the
 * measured time is reduced accordingly.
 */
async function longestHalt(work: () => Promise<void>): Promise<number> {
  let longest = 0;
  if (CASES) slowness();
  let last = pageMs();
  const beat = setInterval(() => {
    const spent = pageMs() - last;
    if (spent > Math.max(longest, LONG_TEST_RUN_FAILS_IF_APP_FREEZES_LONGER_THAN_MS))
      longest = Math.max(longest, spent / slowness());
    last = pageMs();
  }, 5);
  await work().finally(() => clearInterval(beat));
  return Math.round(longest);
}

/** The data in this user's app that the people in `writers` must not be able to change. */
function protectedData({ store }: TestUser, writers: readonly Did[]) {
  const { conversations, contacts, groups, myIdentity, blockedPeers, moments } = store.get();
  const isOthers = ({ did, isGroup }: Contact) => !isGroup && !includesDid(writers, did);
  return [
    ...Object.entries(conversations).flatMap(([did, messages]) =>
      messages.flatMap(({ id, text, senderDid, isSystem, recalled, editedAt, pinned, expireAt }) =>
        isSystem || includesDid(writers, senderDid)
          ? []
          : [[did, id, text, senderDid, recalled, editedAt, pinned, expireAt]],
      ),
    ),
    ...contacts.filter(isOthers).map(({ did, name, avatarRef, remark }) => [did, name, avatarRef, remark]),
    ...groups
      .filter(({ isProvisional }) => !isProvisional)
      .map(({ id, members, admins, createdBy, name, muteAll }) => [id, members, admins, createdBy, name, muteAll]),
    ...moments.posts.flatMap(({ authorDid, text, images }) =>
      includesDid(writers, authorDid) ? [] : [[text, images]],
    ),
    [myIdentity, blockedPeers],
  ].map((one) => JSON.stringify(one));
}

/** Formats all new messages as the screens do, which must not throw. */
function createScreen({ store }: TestUser) {
  const drawn = new WeakSet<object>();
  const rules = mentionRules(() => ['Bob'], store.get().myIdentity, 'me');
  return () => {
    const { contacts, conversations, myIdentity: me } = store.get();
    for (const message of Object.values(conversations).flat()) {
      if (drawn.has(message)) continue;
      drawn.add(message);
      messagePreviewText(message, { contacts, me, isGroup: message.groupId !== undefined });
      searchTextOf(message);
      splitRichText(plainTextOf(message) ?? '', rules);
      for (const at of [message.id, message.claimedId, message.editedAt, message.expireAt])
        if (at !== undefined)
          [dayDividerLabel(at), chatListTimeLabel(at), clockTimeLabel(at), getCountdownInfo(at, Date.now())];
    }
  };
}

function report(faults: readonly string[], where: string, said: readonly string[]) {
  if (!faults.length) return;
  const all = [...faults, `SEED=${SEED}, ${where}`, ...said.map((text) => text.slice(0, CASES ? 1_500 : 300))].join(
    '\n',
  );
  if (!CASES) expect.fail(all);
  process.stdout.write(`${all}\n\n`);
}

async function writeAll(user: TestUser, dids: readonly Did[], body: string) {
  for (const did of dids) await user.services.messageSender.send(did, { body });
}
/**
 * Shortens long conversations before each round of the test. Otherwise the app might delete old messages itself, which the test would take
 * for a fault.
 */
const shorten = ({ store }: TestUser) =>
  store.set('conversations', (all) =>
    Object.fromEntries(
      Object.entries(all).map(([did, messages]) => [
        did,
        messages.length > 400 ? [...messages.slice(0, 9), ...messages.slice(-200)] : messages,
      ]),
    ),
  );
const hasText = (user: TestUser, did: Did, body: string) => user.thread(did).some((row) => plainTextOf(row) === body);

test(
  'no message or signal from other people causes an exception or endless retries, or changes what does not belong to its sender',
  async () => {
    const chance = createChance(Number(SEED));
    vi.stubGlobal('RTCPeerConnection', class {});
    Object.assign(document, { querySelectorAll: () => [] });
    const [friend, bob, cal, member, blocked] = await people.friends('Ann', 'Bob', 'Cal', 'Max', 'Mal');
    const stranger = await people.start('Sam');
    await stranger.connect();
    addFeatures(bob);
    const group = await createGroup(cal, 'Lab', [friend, bob, member, blocked]);
    await eventually(() =>
      expect([friend, bob, member, blocked].every(({ store }) => store.get().groups.length === 1)).toBe(true),
    );
    for (const user of [friend, cal, blocked]) await writeAll(user, [bob.did, group], 'hello');
    await writeAll(bob, [friend.did, cal.did, blocked.did, group], 'hello');
    await eventually(() => expect(bob.thread(group).filter(({ isSystem }) => !isSystem)).toHaveLength(4));
    await eventually(() => expect(bob.thread(blocked.did)).toHaveLength(2));
    bob.store.set('contacts', (all) => all.filter(({ did }) => ![member.did, blocked.did].includes(did)));
    bob.store.set('blockedPeers', [{ did: blocked.did, name: 'Mal' }]);
    await bob.services.momentsStore.createPost({
      ...{ authorDid: bob.did, authorName: 'Bob', text: 'mine', images: [], visibility: 'all' },
    } as never);
    const postId = bob.store.get().moments.posts[0]!.id;

    const faults = watchFaults(/parse error/);
    const draw = createScreen(bob);
    const names = [friend.did, bob.did, cal.did, group, 'constructor', '__proto__', 'hasOwnProperty'];
    const idsIn = (did: Did) => bob.thread(did).map(({ id }) => id);
    const [inGroup, ofFriend] = [idsIn(group), idsIn(friend.did)];

    /** Sends Bob one example message that was changed at random. Returns what was sent. */
    const sendOne = (writer: TestUser, way: ChangedPart): Promise<string> =>
      // Wait at most 5 seconds for the gateway to confirm the envelope, because this test does not need the confirmation.
      Promise.race([
        writeOne(writer, way).catch((error) => `not sent: ${error}`),
        new Promise<string>((late) => setTimeout(late, 5_000, 'no answer')),
      ]);
    async function writeOne(writer: TestUser, way: ChangedPart): Promise<string> {
      const { session, groupKeys } = writer.services;
      const scene: Scene = {
        writer,
        reader: bob.did,
        other: cal.did,
        group,
        postId,
        msgId: chance.pick([...inGroup, ...ofFriend, Date.now()]),
      };
      const change = (text: string) => changeAtRandom(text, chance, names);
      const isInGroup = writer !== stranger && chance.below(3) === 0;
      const text = chance.pick(allExamples(scene));
      if (way === 'open') {
        const request = {
          action: chance.pick(['req', 'accept', 'decline'] as const),
          senderDid: writer.did,
          recipientDid: bob.did,
        };
        const envelope = change(
          JSON.stringify(buildFriendRequestEnvelope({ ...request, nickname: 'x', avatarEmoji: 'x', quorId: 'abc' })),
        );
        await session!.gateway.sendEnvelopeAndWait(JSON.parse(envelope));
        return envelope;
      }
      const seal = async (said: string) =>
        isInGroup
          ? { ...(await groupKeys.buildGroupFanout(group, said, { notify: false })).fanout, recipient_did: bob.did }
          : { ...(await session!.crypto.encrypt(bob.did, said)), notify: false };
      const said = way === 'sealed' ? text : change(text);
      const sealed = JSON.stringify(await seal(said));
      const envelope = way === 'sealed' ? change(sealed) : sealed;
      await session!.gateway.sendEnvelopeAndWait(JSON.parse(envelope));
      return way === 'sealed' ? envelope : said;
    }

    const writersSoFar: Did[] = [];
    for (const writer of [friend, member, stranger, blocked]) {
      // The four people write one after the other. Messages of an earlier writer may still arrive, and change that writer's own data in
      // Bob's app. So the data of everybody who has written so far is not compared.
      writersSoFar.push(writer.did);
      for (let sent = 0; sent < cases; sent += CORRUPTED_MESSAGES_SENT_IN_PARALLEL) {
        shorten(bob);
        const before = protectedData(bob, writersSoFar);
        let sentTexts: string[] = [];
        const way = chance.pick(CORRUPTED_TEXT_SEALED_ENVELOPE_OR_OPEN_FRIEND_REQUEST);
        const halt = await longestHalt(async () => {
          sentTexts = await Promise.all(
            Array.from({ length: CORRUPTED_MESSAGES_SENT_IN_PARALLEL }, () => sendOne(writer, way)),
          );
          // Once Cal's next messages have arrived, Bob's app has handled everything before them.
          const body = `after ${sent} of ${writer.name}`;
          await writeAll(cal, [bob.did, group], body);
          await eventually(() => expect([cal.did, group].every((did) => hasText(bob, did, body))).toBe(true));
        });
        // Decrypting broken envelopes may take long: in a real page, that only keeps the crypto worker busy, and does not block the page.
        if (CASES && halt > LONG_TEST_RUN_FAILS_IF_APP_FREEZES_LONGER_THAN_MS && way !== 'sealed')
          faults.push(`nothing else could happen for ${halt} ms`);
        draw();
        const left = new Set(protectedData(bob, writersSoFar));
        for (const one of before) if (!left.has(one)) faults.push(`changed: ${one}`);
        report(faults.splice(0), `${sent} of ${writer.name}`, sentTexts);
      }
      if (CASES) process.stdout.write(`${writer.name} has written ${cases}\n`);
    }
  },
  TEST_TIMEOUT_MS,
);

test(
  'no frame from a lying gateway causes an exception or endless retries, and once the gateway tells the truth again, all messages arrive',
  async () => {
    const chance = createChance(Number(SEED));
    const names = ['constructor', '__proto__'];
    const lies: string[] = [];
    let isLying = false;
    const gateway = await startLyingGateway(people.gateway().origin, (truth) => {
      if (!isLying || chance.below(2)) return [truth];
      const news = Array.from({ length: 5 }, () => changeAtRandom(truth, chance, names));
      lies.push(...news);
      return chance.below(2) ? news : [...news, truth];
    });
    onTestFinished(gateway.stop);
    const [ann, cal] = await people.friends('Ann', 'Cal');
    const bob = await people.start('Bob', {
      origin: gateway.origin,
      contacts: [ann, cal].map(({ did, name }) => person(did, name)),
    });
    for (const friend of [ann, cal]) friend.store.set('contacts', (all) => [...all, person(bob.did, 'Bob')]);
    await bob.connect();
    addFeatures(bob);
    const group = await createGroup(ann, 'Lab', [bob, cal]);
    await eventually(() => expect(bob.store.get().groups).toHaveLength(1));
    names.push(ann.did, bob.did, cal.did, group);

    const faults = watchFaults();
    watchSignatures();
    const draw = createScreen(bob);
    let told = 0;
    for (let round = 0; lies.length < cases; round++) {
      for (const user of [ann, bob, cal]) shorten(user);
      isLying = true;
      const halt = await longestHalt(async () => {
        // Do not wait until these messages are sent, because the gateway's answers may be lies.
        for (const friend of [ann, cal]) void writeAll(friend, [bob.did, group], `${round}`);
        void writeAll(bob, [ann.did, group], `${round}`);
        if (round % 5 === 0) void ann.services.groupLogs.change(group, { kind: 'rename', name: `Lab ${round}` });
        const before = lies.length;
        await eventually(() => expect(lies.length).toBeGreaterThan(before));
        await new Promise((resolve) => setTimeout(resolve, 50));
      });
      isLying = false;
      if (CASES && halt > LONG_TEST_RUN_FAILS_IF_APP_FREEZES_LONGER_THAN_MS)
        faults.push(`nothing else could happen for ${halt} ms`);
      draw();
      report(faults.splice(0), `${round} of the gateway`, lies.slice(told));
      told = lies.length;
    }

    bob.services.session!.gateway.forceReconnect();
    await writeAll(ann, [bob.did, group], 'last');
    // Once this last message is there, Bob's app has also handled everything that the lying gateway had sent before.
    const hasLast = () => expect([ann.did, group].every((did) => hasText(bob, did, 'last'))).toBe(true);
    await vi.waitFor(hasLast, { timeout: TEST_TIMEOUT_MS / 2, interval: 50 });
    report(faults, 'the end', lies.slice(-20));
  },
  TEST_TIMEOUT_MS,
);
