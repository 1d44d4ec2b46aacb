/*
 * Tests group encryption through complete engines, one for each member, that exchange sender keys
 * and messages as text. The first test plays random schedules with lost order, duplicates,
 * restarts and manipulated messages, and compares what each member can read with a simple model of
 * what they should read. The others pin down single rules: who may sign, how far back a late key
 * reaches, and how many keys are kept and for how long. A message opens only after the reader has
 * accepted its author's sender key, so the order of these two calls decides most of the expected
 * results.
 */
import { expect, test } from 'vitest';
import { type CryptoEngine, createCryptoEngine } from './CryptoEngine';
import { parse, print } from './codec';
import { identityFromSeed } from './identity';
import type { RandomBytes } from './primitives';
import { seedFromText } from './seed';
import { createOwnKey, distributionCodec, distributionOf, groupCiphertextCodec, sealForGroup } from './senderKeys';
import { changeOneCharacter, createChance, runSchedules } from './testing/chance';
import './testing/ready';

const GROUP_ID = 'did:quor:group:00112233aabbccdd';
const ACCOUNT_SEEDS_OF_GROUP_MEMBERS = ['11', '22', '33'].map((byte) => `0x${byte.repeat(32)}`);

/**
 * The clock stands still at 0, so no key expires by age in tests that use this engine. The seed
 * fixes the identity, so a new engine with the same seed is the same person.
 */
const createEngine = (random: RandomBytes, seed: string): CryptoEngine => {
  const engine = createCryptoEngine({ random, now: () => 0 });
  engine.import_private_key(seed, '');
  return engine;
};

/**
 * The model of a member: `shown` holds the texts that were read, and `waiting` the messages that
 * could not be opened yet.
 */
type Member = { seed: string; engine: CryptoEngine; shown: Set<string>; waiting: SentMessage[]; backup?: Backup };
type Backup = { sessions: string; shown: Set<string> };
type SentMessage = { text: string; ciphertext: string };

test.each([
  ['each message can be read once, in whatever order messages and keys arrive', false],
  ['after a member was restored from an older state, their messages can be read again with new keys', true],
])(
  'in random schedules of a group, %s, and manipulated messages are refused',
  { timeout: 3_600_000 },
  (_, isHarmful) => {
    runSchedules(4, (chance) => {
      const group = ACCOUNT_SEEDS_OF_GROUP_MEMBERS.map(
        (seed): Member => ({ seed, engine: createEngine(chance.bytes, seed), shown: new Set(), waiting: [] }),
      );
      /** What is on its way to a member: a message, or the sender key of another member. */
      const inTransit: { to: Member; mail?: SentMessage; key?: string }[] = [];
      // Delivered items are remembered, so that a later step can deliver one of them again as a
      // duplicate.
      const delivered: typeof inTransit = [];
      // The counter makes each text unique within a schedule, so a text can stand for its message
      // in `shown`.
      let texts = 0;
      let rotations = 0;

      // Each receiver gets an item of their own, so the same message can reach one member early
      // and another late.
      const toOthers = (from: Member, item: { mail?: SentMessage; key?: string }) => {
        for (const to of group) if (to !== from) inTransit.push({ to, ...item });
      };
      const write = (member: Member) => {
        const text = `text ${++texts}`;
        toOthers(member, { mail: { text, ciphertext: member.engine.group_encrypt(GROUP_ID, text) } });
      };
      const open = (to: Member, mail: SentMessage) => {
        try {
          expect(to.engine.group_decrypt(mail.ciphertext)).toBe(mail.text);
        } catch (error) {
          const { message } = error as Error;
          // A message that was already read has to fail, and any error will do. For an unread one,
          // the next check accepts only the expected errors, so a wrong plaintext is reported
          // there, too.
          if (to.shown.has(mail.text)) return;
          expect(message).toMatch(isHarmful ? /^(session not|decryption fail)/ : /^session not established$/);
          to.waiting.push(mail);
          return;
        }
        // This stands outside the `try`, because the `catch` would take a failure of this check
        // for a duplicate and hide it.
        expect(to.shown, 'a text arrives once').not.toContain(mail.text);
        to.shown.add(mail.text);
      };
      const deliver = ({ to, mail, key }: (typeof inTransit)[number]) => {
        if (mail) open(to, mail);
        if (!key) return;
        to.engine.group_accept_distribution(key);
        // `splice(0)` empties the list before the loop begins. Messages that still cannot be
        // opened are put back by `open` and are not tried again in this round, so the loop ends.
        for (const late of to.waiting.splice(0)) open(to, late);
      };
      // Only the engine is replaced. Items in transit point to the member object, so they reach
      // the new engine.
      const restart = (member: Member, sessions: string) => {
        member.engine = createEngine(chance.bytes, member.seed);
        member.engine.import_sessions(sessions);
      };
      // The first call only saves a state. A later one returns to the state saved before and saves
      // the present one for next time, so a member can jump back and forth. `shown` is copied and
      // restored together with the sessions, because the older sessions may open those messages
      // again.
      const goBackInTime = (member: Member) => {
        const { backup } = member;
        member.backup = { sessions: member.engine.export_sessions(), shown: new Set(member.shown) };
        if (!backup) return;
        restart(member, backup.sessions);
        member.shown = backup.shown;
      };
      // A step that is listed more often gets a larger share: 4 of the 15 entries write and 6
      // deliver, so that messages pile up in transit but also arrive.
      const steps: ((member: Member) => void)[] = [
        ...Array(4).fill(write),
        ...Array(6).fill(() => {
          if (!inTransit.length) return;
          const item = inTransit.splice(chance.below(inTransit.length), 1)[0]!;
          deliver(item);
          delivered.push(item);
        }),
        () => delivered.length && deliver(chance.pick(delivered)),
        (member) => toOthers(member, { key: member.engine.group_sender_distribution(GROUP_ID) }),
        (member) => {
          // As the app does, this member sends both their present sender key and a new one to all other members.
          rotations++;
          toOthers(member, { key: member.engine.group_sender_distribution(GROUP_ID) });
          // All members share the counter, so epoch numbers grow across the whole group. The first
          // new key gets number 2.
          toOthers(member, { key: member.engine.group_advance_epoch(GROUP_ID, rotations + 1) });
        },
        (member) => restart(member, member.engine.export_sessions()),
        () => {
          // The genuine message stays in transit. If a refused copy used up its key, the message
          // could not be opened on arrival, and the check at the end would notice.
          const { to, mail } = inTransit.find((item) => item.mail) ?? {};
          if (!to || !mail) return;
          const changed = changeOneCharacter(mail.ciphertext, chance);
          expect(() => to.engine.group_decrypt(changed), changed).toThrow();
        },
      ];
      if (isHarmful) steps.push(goBackInTime);
      for (let n = 0; n < 80; n++) chance.pick(steps)(chance.pick(group));

      // After a jump back, some messages may stay unreadable, so everything in transit is
      // delivered and the waiting ones are given up. Then each member takes a key with a number
      // higher than any before, and writes once. These new messages must all be readable in the
      // end.
      if (isHarmful) {
        while (inTransit.length) deliver(inTransit.pop()!);
        for (const member of group) {
          member.waiting = [];
          toOthers(member, { key: member.engine.group_advance_epoch(GROUP_ID, rotations + 2) });
          write(member);
        }
      }
      // At the end, each member sends their sender key once more, so that all waiting messages can be decrypted.
      for (const member of group) toOthers(member, { key: member.engine.group_sender_distribution(GROUP_ID) });
      // Opening a message puts nothing in transit, so this loop ends.
      while (inTransit.length) deliver(inTransit.splice(chance.below(inTransit.length), 1)[0]!);
      expect(group.map(({ waiting }) => waiting)).toEqual([[], [], []]);
    });
  },
);

test('a group member cannot send messages or sender keys in the name of another member', () => {
  const { bytes } = createChance(3);
  const [reader, author, forger] = ACCOUNT_SEEDS_OF_GROUP_MEMBERS.map((seed) => createEngine(bytes, seed)) as [
    CryptoEngine,
    CryptoEngine,
    CryptoEngine,
  ];
  // The key is exported before the genuine message is encrypted, so it starts at that message's
  // place in the chain, and the forgery below claims the same place.
  const distribution = author.group_sender_distribution(GROUP_ID);
  for (const member of [reader, forger]) member.group_accept_distribution(distribution);
  const genuine = author.group_encrypt(GROUP_ID, 'genuine');

  // The forger has the author's message keys, as every group member has, but not the author's signing key.
  const own = createOwnKey(1, bytes);
  const forgerMe = identityFromSeed(seedFromText(ACCOUNT_SEEDS_OF_GROUP_MEMBERS[2]!));
  // The forger keeps their own identity keys and only claims the author's DID.
  const me = { ...forgerMe, did: JSON.parse(genuine).sender_did };
  const { key, n } = parse(distributionCodec, distribution).chain;
  // The author's chain and chain id, combined with the forger's signing key: encryption fits, and
  // only the signature gives the forgery away.
  const stolen = { ...own, id: parse(distributionCodec, distribution).chain_id, next: { key, n } };
  const { ciphertext } = sealForGroup(stolen, { group: GROUP_ID, me, plaintext: 'forged' }, bytes);
  expect(() => reader.group_decrypt(print(groupCiphertextCodec, ciphertext))).toThrow('signature verification failed');
  expect(() => reader.group_accept_distribution(print(distributionCodec, distributionOf(own, GROUP_ID, me)))).toThrow(
    'signature verification failed',
  );
  // The refused forgery must not have used up the key of the genuine message.
  expect(reader.group_decrypt(genuine)).toBe('genuine');
});

test('a sender key that arrives late decrypts the last 200 messages and no older ones', () => {
  const { bytes } = createChance(4);
  const [author, late] = ACCOUNT_SEEDS_OF_GROUP_MEMBERS.map((seed) => createEngine(bytes, seed)) as [
    CryptoEngine,
    CryptoEngine,
  ];
  // The key is handed over after all 250 messages, numbers 0 to 249, so the last 200 begin with
  // number 50.
  const sent = Array.from({ length: 250 }, (_, n) => author.group_encrypt(GROUP_ID, `text ${n}`));
  late.group_accept_distribution(author.group_sender_distribution(GROUP_ID));
  expect(late.group_decrypt(sent[50]!)).toBe('text 50');
  expect(late.group_decrypt(sent[249]!)).toBe('text 249');
  expect(() => late.group_decrypt(sent[49]!)).toThrow('group key begins later');
  // If a message that was already read arrives again, the error says that it is a duplicate, and not that it is too old
  // for the sender key.
  expect(() => late.group_decrypt(sent[50]!)).toThrow('duplicate message rejected');
  // After receiving the same key a second time, a member still cannot decrypt a message twice.
  late.group_accept_distribution(author.group_sender_distribution(GROUP_ID));
  expect(() => late.group_decrypt(sent[249]!)).toThrow('duplicate message rejected');
});

test('a replaced sender key still decrypts its messages for 30 days, unless a hundred newer keys follow', () => {
  const DAY = 86_400_000;
  const { bytes } = createChance(6);
  const author = createEngine(bytes, ACCOUNT_SEEDS_OF_GROUP_MEMBERS[0]!);
  let time = 0;
  // Only the reader's clock moves, because the reader decides when a replaced key is deleted.
  const reader = createCryptoEngine({ random: bytes, now: () => time });
  reader.import_private_key(ACCOUNT_SEEDS_OF_GROUP_MEMBERS[1]!, '');
  let epoch = 1;
  // Every call gives the reader a new sender key, which replaces the one before, and returns one
  // message encrypted with it. Whether that text opens later shows whether its key was kept.
  const textOfNextKey = () => {
    reader.group_accept_distribution(author.group_advance_epoch(GROUP_ID, ++epoch));
    return author.group_encrypt(GROUP_ID, `text ${epoch}`);
  };
  const opened = (texts: readonly string[]) =>
    texts.map((text) => {
      try {
        return Boolean(reader.group_decrypt(text));
      } catch {
        return false;
      }
    });

  const first = Array.from({ length: 40 }, textOfNextKey);
  time = 29 * DAY;
  textOfNextKey();
  // Only half of the texts are opened on day 29. A message can be read just once, so the other
  // half is saved for day 31.
  expect(opened(first.slice(0, 20))).toEqual(Array(20).fill(true));
  time = 31 * DAY;
  const last = Array.from({ length: 4 }, textOfNextKey);
  // Of the sender keys 21 to 40, only number 40 still decrypts messages. It was replaced two days ago, and the others a
  // month ago.
  expect(opened([...first.slice(20), ...last])).toEqual([...Array(19).fill(false), ...Array(5).fill(true)]);
  // At most 100 sender keys of one member are kept.
  const flood = Array.from({ length: 150 }, textOfNextKey);
  // No time passes here, so age plays no part and only the limit on the number of keys decides.
  expect(opened(flood).filter(Boolean)).toHaveLength(100);
});

test('a stranger who sends group keys for hundreds of groups only causes their own older keys to be deleted', () => {
  const { bytes } = createChance(5);
  const [reader, stranger, friend] = ACCOUNT_SEEDS_OF_GROUP_MEMBERS.map((seed) => createEngine(bytes, seed)) as [
    CryptoEngine,
    CryptoEngine,
    CryptoEngine,
  ];
  reader.group_accept_distribution(friend.group_sender_distribution(GROUP_ID));
  const groups = Array.from({ length: 210 }, (_, n) => `did:quor:group:${n}`);
  for (const group of groups) reader.group_accept_distribution(stranger.group_sender_distribution(group));
  // 200 sessions of the stranger and one of the friend: ten of the stranger's 210 keys are gone. A
  // limit for all senders together could have pushed out the friend's key, which is the oldest.
  expect(Object.keys(JSON.parse(reader.export_sessions()).sessions)).toHaveLength(201);
  expect(reader.group_decrypt(friend.group_encrypt(GROUP_ID, 'still here'))).toBe('still here');
  expect(reader.group_decrypt(stranger.group_encrypt(groups.at(-1)!, 'the newest too'))).toBe('the newest too');
});

test('for all sender keys of one member together, at most 1,000 keys of missing messages are kept', () => {
  const { bytes } = createChance(6);
  const [reader, author] = ACCOUNT_SEEDS_OF_GROUP_MEMBERS.map((seed) => createEngine(bytes, seed)) as [
    CryptoEngine,
    CryptoEngine,
  ];
  const overtaken = Array.from({ length: 6 }, (_, epoch) => {
    reader.group_accept_distribution(author.group_advance_epoch(GROUP_ID, epoch + 1));
    const texts = Array.from({ length: 300 }, (_, n) => author.group_encrypt(GROUP_ID, `${n}`));
    // Opening the last of 300 messages first forces the reader to keep the keys of the 299 before
    // it.
    reader.group_decrypt(texts.pop()!);
    return texts;
  });
  // Counts all or nothing: a single message that cannot be opened makes the result 0.
  const opened = (texts: readonly string[]) => {
    try {
      return texts.map((text) => reader.group_decrypt(text)).length;
    } catch {
      return 0;
    }
  };
  // For each sender key, 299 messages are missing. Only 1,000 of these messages can still be decrypted: all for the latest three sender
  // keys, and 103 for the one before.
  expect(overtaken.map((texts) => opened(texts.slice(-100)))).toEqual([0, 0, 100, 100, 100, 100]);
});
