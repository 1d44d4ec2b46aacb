import { describe, expect, test } from 'vitest';
import { type Bytes, fromBase64Url } from '../foundation/bytes';
import type { PrekeyBundle } from '../foundation/records';
import type { GroupCiphertext, Payload } from './actions';
import {
  type Browser,
  type BrowserOptions,
  createBrowser,
  createWorld,
  type Tab,
  type World,
} from './testing/simulatedTabs';
import { unsavedMessageName } from './unsavedMessageName';

const TEST_ACCOUNT_SEED = `0x${'5e'.repeat(32)}`;
const OTHER_TEST_ACCOUNT_SEED = `0x${'0f'.repeat(32)}`;

const init = (given: Partial<Payload<'INIT'>> = {}): Payload<'INIT'> => ({
  httpBase: 'https://gw',
  requireStored: false,
  locale: 'en',
  nativeShell: false,
  ...given,
});

/** Simulates browsers, and a gateway that has the key bundles in `published`. */
function setUp(seed = 1, options?: BrowserOptions) {
  const world = createWorld(seed);
  const published = new Map<string, PrekeyBundle>();
  const requests: string[] = [];
  let answerAfter = Promise.resolve();
  const fetch = async (url: string, request?: RequestInit) => {
    requests.push(url);
    await answerAfter;
    if (request?.body) {
      const { dids } = JSON.parse(String(request.body)) as { dids: string[] };
      return Response.json({
        results: dids.map((did) => ({ did, found: published.has(did), bundle: published.get(did) })),
      });
    }
    const bundle = published.get(decodeURIComponent(url.split('/').at(-1)!));
    return bundle ? Response.json(bundle) : new Response('', { status: 404 });
  };
  return {
    world,
    published,
    requests,
    browser: (): Browser => createBrowser(world, fetch, options),
    holdGateway() {
      let release!: () => void;
      answerAfter = new Promise((resolve) => {
        release = resolve;
      });
      return release;
    },
  };
}

async function start(world: World, tab: Tab, given?: Partial<Payload<'INIT'>>) {
  return world.value(tab.ask('INIT', init(given)));
}

/** All stored records except the leader number, which changes whenever a tab takes the lead. */
const stored = async (browser: Browser) => {
  const records = new Map(await browser.kv.getMany({ prefix: '' as 'leader' }));
  records.delete('leader');
  return records;
};

describe('all tabs of a browser start with the same account', () => {
  test('a crypto worker that starts with a seed keeps the stored account of that seed and replaces any other', async () => {
    const { world, browser, published } = setUp();
    const peer = browser().openTab();
    const { identity: peerIdentity, bundle } = await start(world, peer);
    published.set(peerIdentity.did, bundle);
    const mine = browser();

    const first = mine.openTab();
    const { identity, spkRotated } = await start(world, first, { seedHex: TEST_ACCOUNT_SEED, nickname: 'Ann' });
    expect(identity.nickname).toBe('Ann');
    expect(spkRotated).toBe(true);
    await world.value(first.ask('ENCRYPT', { peerDid: peerIdentity.did, plaintext: 'hi' }));
    first.close();

    const second = mine.openTab();
    const again = await start(world, second, { seedHex: TEST_ACCOUNT_SEED, nickname: 'Bob' });
    expect(again.identity).toEqual(identity);
    expect(again.spkRotated).toBe(false);
    expect(await world.value(second.ask('HAS_SESSION', { peerDid: peerIdentity.did }))).toBe(true);
    second.close();

    const third = mine.openTab();
    const replaced = await start(world, third, { seedHex: OTHER_TEST_ACCOUNT_SEED });
    expect(replaced.identity).toMatchObject({ nickname: 'QuorUser' });
    expect(replaced.identity.did).not.toBe(identity.did);
    expect(await world.value(third.ask('HAS_SESSION', { peerDid: peerIdentity.did }))).toBe(false);
    expect([...(await stored(mine)).keys()].filter((key) => key.startsWith('sessions'))).toEqual([]);
  });

  test('without an account or with a full disk, the crypto worker does not start, writes nothing and lets other tabs start', async () => {
    const { world, browser } = setUp();
    const mine = browser();
    const locked = mine.openTab();
    await expect(start(world, locked, { requireStored: true })).rejects.toThrow('CRYPTO_STORED_IDENTITY_MISSING');
    expect((await stored(mine)).has('identity')).toBe(false);

    const other = mine.openTab();
    const { isLeader, identity } = await start(world, other);
    expect(isLeader).toBe(true);
    await world.pass(5_000);
    other.close();

    const before = await stored(mine);
    mine.failStorage(true);
    const broken = mine.openTab();
    await expect(start(world, broken, { seedHex: OTHER_TEST_ACCOUNT_SEED })).rejects.toThrow('the disk is full');
    mine.failStorage(false);
    await world.pass(5_000);
    expect(await stored(mine)).toEqual(before);
    expect((await start(world, mine.openTab())).identity).toEqual(identity);
  });

  test('the crypto worker of a tab that does not lead writes nothing to its database of keys and sessions', async () => {
    const { world, browser } = setUp();
    const mine = browser();
    const { identity } = await start(world, mine.openTab(), { seedHex: TEST_ACCOUNT_SEED });
    const before = await stored(mine);
    const follower = mine.openTab();
    expect(await start(world, follower, { seedHex: TEST_ACCOUNT_SEED })).toMatchObject({ identity, isLeader: false });
    await world.pass(5_000);
    expect(await stored(mine)).toEqual(before);
  });

  test.each([1, 2, 3, 4, 5, 6, 7, 8])(
    'tabs that start at the same moment on an empty device create one account (seed %i)',
    async (seed) => {
      const { world, browser } = setUp(seed);
      const mine = browser();
      const tabs = [mine.openTab(), mine.openTab(), mine.openTab()];
      const seedHex = seed % 2 ? TEST_ACCOUNT_SEED : undefined;
      const started = await world.value(Promise.all(tabs.map((tab) => tab.ask('INIT', init({ seedHex })))));
      expect(new Set(started.map(({ ed25519 }) => ed25519)).size).toBe(1);
      await world.pass(5_000);
      expect(tabs.filter((tab) => tab.isLeader())).toHaveLength(1);
      expect(tabs.some((tab) => tab.isEnded())).toBe(false);
    },
  );
});

describe('only one tab of a browser leads at a time', () => {
  test('the leading tab answers requests of other tabs, and another tab takes the lead when the leading tab closes', async () => {
    const { world, browser } = setUp();
    const mine = browser();
    const [first, second] = [mine.openTab(), mine.openTab()];
    await start(world, first);
    await start(world, second);
    expect(await world.value(second.ask('SET_NICKNAME', { nickname: 'Ann' }))).toMatchObject({ nickname: 'Ann' });
    expect([first.isLeader(), second.isLeader()]).toEqual([true, false]);
    first.close();
    const closed = world.now();
    await world.until(second.isLeader, 'the second leads');
    expect(world.now() - closed).toBeLessThan(3_000);
    expect((await start(world, mine.openTab())).identity.nickname).toBe('Ann');
  });

  test('another tab takes the lead after ten seconds if the leading tab is frozen', async () => {
    const { world, browser } = setUp();
    const mine = browser();
    const [first, second] = [mine.openTab(), mine.openTab()];
    await start(world, first);
    await start(world, second);
    first.freeze();
    const asked = world.now();
    await world.value(second.ask('PUBLIC_BUNDLE', {}));
    expect(world.now() - asked).toBeGreaterThanOrEqual(10_000);
    expect(world.now() - asked).toBeLessThan(11_000);
    first.thaw();
    await world.until(() => !first.isLeader(), 'the first follows');
    await world.value(first.ask('SET_NICKNAME', { nickname: 'Ann' }));
    expect([first.isLeader(), second.isLeader()]).toEqual([false, true]);
  });

  test('if a contact has no keys, a tab does not take the lead to look for them itself', async () => {
    const { world, browser, holdGateway } = setUp();
    const mine = browser();
    const [first, second] = [mine.openTab(), mine.openTab()];
    await start(world, first);
    await start(world, second);
    const nobody = { peerDid: `did:quor:${'0'.repeat(32)}`, plaintext: 'hi' };
    await expect(world.value(second.ask('ENCRYPT', nobody))).rejects.toThrow('PEER_NO_KEYS');
    await expect(world.value(second.ask('SAFETY_NUMBER', { peerDid: nobody.peerDid }))).rejects.toThrow('session not');

    const release = holdGateway();
    const slow = second.ask('ENCRYPT', { ...nobody, peerDid: `did:quor:${'1'.repeat(32)}` });
    await world.pass(14_000);
    release();
    await expect(world.value(slow)).rejects.toThrow('PEER_NO_KEYS');
    expect([first.isLeader(), second.isLeader()]).toEqual([true, false]);
  });

  test('installing another account in one tab ends the crypto workers of all other tabs', async () => {
    const { world, browser } = setUp();
    const mine = browser();
    const [first, second] = [mine.openTab(), mine.openTab()];
    await start(world, first);
    await start(world, second);
    const { identity } = await world.value(
      second.ask('IMPORT_PRIVATE_KEY', { privkey: TEST_ACCOUNT_SEED, nickname: 'Ann' }),
    );
    await world.until(first.isEnded, 'the first is told');
    expect(second.isEnded()).toBe(false);
    expect(second.isLeader()).toBe(true);
    expect((await start(world, mine.openTab())).identity).toEqual(identity);
  });

  test('if the database is deleted, the crypto worker of an open tab writes nothing back and ends', async () => {
    const { world, browser } = setUp();
    const mine = browser();
    const tab = mine.openTab();
    await start(world, tab);
    await mine.kv.delete({ prefix: '' as 'leader' });
    await expect(world.value(tab.ask('SET_NICKNAME', { nickname: 'Ann' }))).rejects.toThrow('IDENTITY_MISSING');
    expect(tab.isEnded()).toBe(true);
    expect((await stored(mine)).has('identity')).toBe(false);
  });

  test.each(['none', 'never answer'] as const)(
    'if the browser has no working locks (%s), the tab that started last leads',
    async (locks) => {
      const { world, browser } = setUp(1, { locks });
      const mine = browser();
      const [first, second] = [mine.openTab(), mine.openTab()];
      const began = world.now();
      expect((await start(world, first)).isLeader).toBe(true);
      expect(world.now() - began > 1_200).toBe(locks === 'never answer');
      await start(world, second);
      await world.until(() => !first.isLeader(), 'the first follows');
      await world.value(first.ask('SET_NICKNAME', { nickname: 'Ann' }));
      expect([first.isLeader(), second.isLeader()]).toEqual([false, true]);
      second.freeze();
      await world.value(first.ask('SET_NICKNAME', { nickname: 'Ann' }));
      expect(first.isLeader()).toBe(true);
    },
  );
});

describe('two people can write to each other, even if keys are missing or messages arrive twice', () => {
  async function twoPeople() {
    const setting = setUp();
    const { world, browser, published } = setting;
    const [ann, bob] = [browser().openTab(), browser().openTab()];
    const started = [await start(world, ann), await start(world, bob)] as const;
    for (const { identity, bundle } of started) published.set(identity.did, bundle);
    const [annDid, bobDid] = started.map(({ identity }) => identity.did) as [string, string];
    const send = (plaintext: string, peerBundle?: PrekeyBundle) =>
      world.value(ann.ask('ENCRYPT', { peerDid: bobDid, plaintext, peerBundle }));
    return { ...setting, ann, bob, annDid, bobDid, send };
  }

  test('a duplicate envelope is decrypted to the same text until the page has stored the message', async () => {
    const { world, bob, annDid, send } = await twoPeople();
    const envelope = await send('hi');
    expect(envelope.type).toBe('PREKEY_MESSAGE');
    const read = () => world.value(bob.ask('DECRYPT', { envelope }));
    const first = await read();
    expect(first).toEqual({
      text: 'hi',
      msgType: 'PREKEY_MESSAGE',
      senderDid: annDid,
      tookMs: 0,
      isSessionReset: false,
      shouldRepublishBundle: true,
    });
    expect(await read()).toEqual(first);
    await world.value(
      bob.ask('CONFIRM_SAVED', { names: [unsavedMessageName(envelope.id, envelope.sender_did), 'unknown'] }),
    );
    await expect(read()).rejects.toThrow('duplicate message rejected');
  });

  test('a duplicate group message is decrypted to the same text, but refused if its sender was changed', async () => {
    const { world, ann, bob } = await twoPeople();
    const groupId = 'did:quor:group:0011223344556677';
    const distribution = await world.value(ann.ask('GROUP_ADVANCE_EPOCH', { groupId, epoch: 0 }));
    expect(distribution.epoch).toBe(1);
    await world.value(bob.ask('GROUP_ACCEPT_DISTRIBUTION', { distribution }));
    const ciphertext = await world.value(ann.ask('GROUP_ENCRYPT', { groupId, plaintext: 'hi all' }));
    const read = (given = ciphertext) => world.value(bob.ask('GROUP_DECRYPT', { ciphertext: given }));
    expect(await read()).toBe('hi all');
    expect(await read()).toBe('hi all');
    await expect(read({ ...ciphertext, sender_did: `did:quor:${'0'.repeat(32)}` })).rejects.toThrow();
  });

  test('two group messages of different members can have the same id', async () => {
    const { world, browser, published } = setUp();
    let copied: Bytes | undefined;
    const { bytes } = world;
    world.bytes = (length) => (length === 16 && copied ? copied : bytes(length));
    const [ann, mal, bob] = [browser().openTab(), browser().openTab(), browser().openTab()];
    for (const tab of [ann, mal, bob]) {
      const { identity, bundle } = await start(world, tab);
      published.set(identity.did, bundle);
    }
    const groupId = 'did:quor:group:0011223344556677';
    for (const tab of [ann, mal]) {
      const distribution = await world.value(tab.ask('GROUP_SENDER_DISTRIBUTION', { groupId }));
      await world.value(bob.ask('GROUP_ACCEPT_DISTRIBUTION', { distribution }));
    }
    const first = await world.value(ann.ask('GROUP_ENCRYPT', { groupId, plaintext: 'under the stone' }));
    copied = fromBase64Url(first.id)!;
    const second = await world.value(mal.ask('GROUP_ENCRYPT', { groupId, plaintext: 'hello' }));
    expect(second.id).toBe(first.id);
    const read = (ciphertext: GroupCiphertext) => world.value(bob.ask('GROUP_DECRYPT', { ciphertext }));
    const readBoth = async () => [await read(first), await read(second)];
    expect(await readBoth()).toEqual(['under the stone', 'hello']);
    expect(await readBoth()).toEqual(['under the stone', 'hello']);
    await world.value(bob.ask('CONFIRM_SAVED', { names: [unsavedMessageName(second.id, second.sender_did, groupId)] }));
    expect(await read(first)).toBe('under the stone');
    await expect(read(second)).rejects.toThrow('duplicate message rejected');
  });

  test('a private message cannot be replayed in a group, nor a group message in another chat', async () => {
    const { world, ann, bob, annDid, send } = await twoPeople();
    const [groupId, elsewhere] = ['did:quor:group:0011223344556677', 'did:quor:group:7766554433221100'];
    const distribution = await world.value(ann.ask('GROUP_SENDER_DISTRIBUTION', { groupId }));
    await world.value(bob.ask('GROUP_ACCEPT_DISTRIBUTION', { distribution }));
    const ciphertext = await world.value(ann.ask('GROUP_ENCRYPT', { groupId, plaintext: 'to all' }));
    const envelope = await send('for you alone');
    await world.value(bob.ask('GROUP_DECRYPT', { ciphertext }));
    await world.value(bob.ask('DECRYPT', { envelope }));

    const forged = { ...envelope, group_id: groupId, sender_did: annDid, chain_id: ciphertext.chain_id };
    await expect(world.value(bob.ask('GROUP_DECRYPT', { ciphertext: forged }))).rejects.toThrow();
    const moved = { ...ciphertext, group_id: elsewhere };
    await expect(world.value(bob.ask('GROUP_DECRYPT', { ciphertext: moved }))).rejects.toThrow();
    const whispered = { ...envelope, id: ciphertext.id };
    await expect(world.value(bob.ask('DECRYPT', { envelope: whispered }))).rejects.toThrow();
  });

  test('a slow key lookup for one contact does not delay messages of others', async () => {
    const { world, ann, bob, annDid, bobDid, send, holdGateway } = await twoPeople();
    await send('first');
    const release = holdGateway();
    const began = world.now();
    const waiting = ann.ask('ENCRYPT', { peerDid: `did:quor:${'0'.repeat(32)}`, plaintext: 'hi' });
    await world.pass(100);
    const envelope = await world.value(ann.ask('ENCRYPT', { peerDid: bobDid, plaintext: 'meanwhile' }));
    await world.value(bob.ask('DECRYPT', { envelope }));
    const number = await world.value(ann.ask('SAFETY_NUMBER', { peerDid: bobDid }));
    expect(number).toBe(await world.value(bob.ask('SAFETY_NUMBER', { peerDid: annDid })));
    expect(world.now() - began).toBeLessThan(500);
    release();
    await expect(world.value(waiting)).rejects.toThrow('PEER_NO_KEYS');
  });

  test('if a contact has no keys, messages to them fail without a new lookup for a while, and for longer after each lookup', async () => {
    const { world, ann, requests } = await twoPeople();
    const nobody = { peerDid: `did:quor:${'0'.repeat(32)}`, plaintext: 'hi' };
    const asked = [];
    for (let minute = 0; minute < 60; minute++) {
      await expect(world.value(ann.ask('ENCRYPT', nobody))).rejects.toThrow('PEER_NO_KEYS');
      asked.push(requests.splice(0).length);
      await world.pass(60_000);
    }
    expect(asked.slice(0, 9)).toEqual([5, 1, 1, 1, 1, 1, 0, 1, 0]);
    expect(asked.slice(-20).filter(Boolean)).toEqual([1, 1]);

    // A search with `looksOnce` finds no keys. For the next message without `looksOnce`, the person's keys are still looked up five times.
    const other = { peerDid: `did:quor:${'1'.repeat(32)}`, plaintext: 'hi' };
    for (const [looksOnce, count] of [
      [true, 1],
      [true, 1],
      [false, 5],
    ] as const) {
      await expect(world.value(ann.ask('ENCRYPT', { ...other, looksOnce }))).rejects.toThrow('PEER_NO_KEYS');
      expect(requests.splice(0)).toHaveLength(count);
    }
  });

  test('if the page passes an invalid key bundle, the crypto worker fetches a new one from the gateway', async () => {
    const { published, annDid, bobDid, requests, send } = await twoPeople();
    const spoilt = { ...published.get(bobDid)!, prekey: published.get(annDid)!.prekey };
    expect((await send('hi', spoilt)).type).toBe('PREKEY_MESSAGE');
    expect(requests).toEqual([expect.stringContaining('/prekeys/did')]);
  });
  test('if the page passes the key bundle of a wrong person, the crypto worker fetches the right one', async () => {
    const { published, annDid, requests, send } = await twoPeople();
    expect((await send('hi', published.get(annDid))).type).toBe('PREKEY_MESSAGE');
    expect(requests).toEqual([expect.stringContaining('/prekeys/lookup')]);
  });

  test('if the disk is full, encrypting a message fails, and works again as soon as there is space', async () => {
    const setting = setUp();
    const { world, published } = setting;
    const mine = setting.browser();
    const [ann, bob] = [mine.openTab(), setting.browser().openTab()];
    const { identity, bundle } = await start(world, bob);
    published.set(identity.did, bundle);
    await start(world, ann);
    const send = (plaintext: string) => ann.ask('ENCRYPT', { peerDid: identity.did, plaintext });
    await world.value(send('one'));
    mine.failStorage(true);
    await expect(world.value(send('two'))).rejects.toThrow('the disk is full');
    mine.failStorage(false);
    const envelope = await world.value(send('three'));
    expect(await world.value(bob.ask('DECRYPT', { envelope }))).toMatchObject({ text: 'three' });
  });
});

test('the crypto worker refuses an unknown request', async () => {
  const { world, browser } = setUp();
  await expect(
    world.value(
      browser()
        .openTab()
        .ask('toString' as 'IS_LEADER', {}),
    ),
  ).rejects.toThrow('unknown action toString');
});
