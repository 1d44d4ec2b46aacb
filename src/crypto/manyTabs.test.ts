/** Two people write to each other while their tabs open, close, freeze and thaw at random. */

import { expect, test } from 'vitest';
import type { CipherEnvelope, Did, PrekeyBundle } from '../foundation/records';
import { codeOf } from './CryptoError';
import { type Browser, createBrowser, createWorld, type Tab, type World } from './testing/simulatedTabs';
import { unsavedMessageName } from './unsavedMessageName';

/**
 * The simulated gateway stores only the latest bundle of each person. Envelopes do not pass
 * through it: `flush` puts them straight into the receiver's mailbox.
 */
type Gateway = { bundles: Map<Did, PrekeyBundle> };
type Peer = { did: Did; mailbox: Map<string, CipherEnvelope>; deliver(id: string): void };

const answer = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status });

function createPerson(world: World, gateway: Gateway) {
  const browser: Browser = createBrowser(world, async (url, options) => {
    // A body with DIDs is the shared lookup, where a DID without a bundle, such as an invented
    // one, gets `found: false`. Otherwise the last part of the URL is the DID of a single lookup,
    // with status 404 if it has no bundle.
    const wanted: Did[] = options?.body ? JSON.parse(String(options.body)).dids : [];
    if (wanted.length)
      return answer({
        results: wanted.map((did) => ({ did, found: gateway.bundles.has(did), bundle: gateway.bundles.get(did) })),
      });
    const bundle = gateway.bundles.get(decodeURIComponent(url.split('/').at(-1)!));
    return bundle ? answer(bundle) : answer({}, 404);
  });
  const person = {
    browser,
    did: '' as Did,
    tabs: [] as Tab[],
    /** The envelopes that the gateway keeps for this person until the page has stored their messages. */
    mailbox: new Map<string, CipherEnvelope>(),
    /** The messages that this person has received and can read. */
    rows: new Set<string>(),
    /** The messages that this person has written, but that have not reached the gateway yet. */
    outbox: new Set<string>(),
    unreadable: [] as string[],

    open() {
      const tab = browser.openTab();
      person.tabs.push(tab);
      const start = { httpBase: 'https://gw', requireStored: false, locale: 'en', nativeShell: false } as const;
      tab.ask('INIT', start).then(
        ({ identity }) => {
          person.did = identity.did;
          // Leadership can reach this tab long after it started, so each notice runs `connect`
          // again. A leader that is already connected returns early there.
          tab.onNotice = () => connect(tab);
          connect(tab);
        },
        () => {
          // The crypto worker could not start. As in the app, the page shows the error, and the user reloads it.
          person.close(tab);
          tab.close();
          world.later(1_000, () => void person.open());
        },
      );
      return tab;
    },
    close(tab: Tab) {
      tab.close();
      person.tabs = person.tabs.filter((other) => other !== tab);
    },
    deliver(id: string) {
      // The random delays let envelopes arrive in another order than they were sent. If no tab is
      // connected, the envelope just stays in the mailbox until `connect` goes through it.
      for (const tab of person.tabs) if (connected.has(tab)) tab.soon(() => receive(tab, id), world.below(60));
    },
    /** Encrypts all messages that have not reached the gateway yet, and sends them to `to`. */
    flush(tab: Tab, to: Peer) {
      // A text whose encryption is still under way is encrypted again by the next `flush`. The
      // receiver then gets it twice, which is harmless here because `rows` is a set.
      for (const text of person.outbox)
        tab.ask('ENCRYPT', { peerDid: to.did, plaintext: text }).then(
          (envelope) =>
            tab.soon(() => {
              // The text leaves the outbox only together with its delivery. A failed request is
              // ignored below, since the text is still in the outbox for a later `flush`.
              person.outbox.delete(text);
              to.mailbox.set(envelope.id, envelope);
              to.deliver(envelope.id);
            }),
          () => {},
        );
    },
  };
  const connected = new Set<Tab>();
  // Holds a tab and an envelope id together: one tab never handles an envelope twice at once, but
  // two tabs may.
  const busy = new Set<string>();

  /**
   * Connects the leading tab to the gateway. It publishes its keys and gets all envelopes again whose messages were not
   * stored.
   */
  function connect(tab: Tab) {
    if (!tab.isLeader()) {
      // Forgetting the tab matters if it leads again later: only then does it publish its keys and
      // go through the mailbox anew.
      connected.delete(tab);
      return;
    }
    if (connected.has(tab)) return;
    connected.add(tab);
    tab.ask('PUBLIC_BUNDLE', {}).then(
      ({ bundle }) => tab.soon(() => gateway.bundles.set(person.did, bundle)),
      () => {},
    );
    for (const id of person.mailbox.keys()) tab.soon(() => receive(tab, id), world.below(60));
  }

  async function receive(tab: Tab, id: string) {
    const envelope = person.mailbox.get(id);
    const work = `${tab.tabId} ${id}`;
    if (!envelope || busy.has(work)) return;
    busy.add(work);
    try {
      const { text } = await tab.ask('DECRYPT', { envelope });
      // Stands for the time that the page needs to store the message. The confirmation must come
      // after `rows.add`, because until then a repeated delivery can still get the text from the
      // worker.
      await new Promise<void>((saved) => tab.soon(saved));
      person.rows.add(text);
      await tab.ask('CONFIRM_SAVED', { names: [unsavedMessageName(id, envelope.sender_did)] });
      person.mailbox.delete(id);
    } catch (error) {
      const why = String(error);
      // No row is added here. If the text had been lost, the comparison of `rows` at the end of
      // `play` would fail.
      if (codeOf(error) === 'repeat') person.mailbox.delete(id);
      else if (/the disk is full|did not respond/.test(why)) tab.soon(() => void receive(tab, id), 3_000);
      else person.unreadable.push(why);
    }
    busy.delete(work);
  }
  return person;
}

async function play(seed: number, steps: number) {
  const world = createWorld(seed);
  const gateway: Gateway = { bundles: new Map() };
  const people = [createPerson(world, gateway), createPerson(world, gateway)] as const;
  for (const person of people) {
    person.open();
    // `person.did` is empty until INIT succeeds, so this waits for the real DID. Both people have
    // published keys before the first random step.
    await world.until(() => gateway.bundles.has(person.did), 'the keys are published');
  }
  let written = 0;
  // The texts are grouped by receiver, to be compared with that person's `rows`.
  const texts = new Map<Peer, Set<string>>(people.map((person) => [person, new Set()]));
  for (let step = 0; step < steps; step++) {
    const me = people[world.below(2)]!;
    const peer = people[0] === me ? people[1] : people[0];
    const tab = me.tabs[world.below(me.tabs.length)];
    // Of 20 values, 0 and 1 open a tab, 2 and 3 close one, 4 and 5 freeze, 6 and 7 thaw, and 8 to
    // 15 write a message. The values 16 to 19 start no action, but 18 makes storage fail until
    // this person's next step, and 19 lets much time pass. Without a tab, every value opens one.
    const what = world.below(20);
    if (!tab || what < 2) {
      if (me.tabs.length < 3) me.open();
    } else if (what < 4) me.close(tab);
    else if (what < 6) tab.freeze();
    else if (what < 8) tab.thaw();
    else if (what < 16) {
      const text = `text ${++written}`;
      me.outbox.add(text);
      texts.get(peer)!.add(text);
      me.flush(tab, peer);
    }
    me.browser.failStorage(what === 18);
    await world.pass(what === 19 ? 12_000 : world.below(15));
  }
  for (const person of people) {
    person.browser.failStorage(false);
    for (const tab of person.tabs) tab.thaw();
    if (!person.tabs.length) person.open();
  }
  // Time passes before each attempt, so that tabs opened just now can start. The rounds end early
  // once both outboxes are empty.
  for (let round = 0; round < 20 && people.some((person) => person.outbox.size); round++) {
    await world.pass(5_000);
    people[0].flush(people[0].tabs[0]!, people[1]);
    people[1].flush(people[1].tabs[0]!, people[0]);
  }
  await world.pass(60_000);
  for (const person of people) {
    expect(person.unreadable, `seed ${seed}`).toEqual([]);
    expect([...person.rows].sort(), `seed ${seed}`).toEqual([...texts.get(person)!].sort());
    expect(person.tabs.filter((tab) => tab.isLeader()).length, `leaders, seed ${seed}`).toBe(1);
    expect(
      person.tabs.map((tab) => tab.waiting()),
      `requests without an answer, seed ${seed}`,
    ).toEqual(person.tabs.map(() => 0));
  }
  return written;
}

/**
 * `SEED` repeats a single run, for example one named in a failure. Otherwise the seeds count up
 * from 1 to `SEEDS`, or to 6.
 */
const seeds = process.env.SEED
  ? [Number(process.env.SEED)]
  : Array.from({ length: Number(process.env.SEEDS ?? 6) }, (_, i) => i + 1);
test.each(seeds)('all messages arrive while tabs are closed and frozen at random (seed %i)', async (seed) => {
  await play(seed, 50);
});
