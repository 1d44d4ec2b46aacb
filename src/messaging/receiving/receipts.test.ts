import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { writeLocalJson } from '../../device/localStore';
import { stubPage } from '../../device/testing/stubPage';
import type { BlockedPeer, Conversations, Did } from '../../foundation/records';
import { encodeDeliveredControl, encodeReceiptControl } from '../../protocol/controlMessage';
import { BEA, CAL, GROUP_DID, message, messagingStore, notHiding, onlyDevice, person, T } from '../testing/fixtures';
import { createReceipts } from './receipts';
import { LAST_RECEIPT_KEY } from './storedReceipts';

beforeEach(() => {
  stubPage();
  vi.useFakeTimers({ now: T });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * A simulated gateway. `got`: the receipts that it has received. `takes`: whether it accepts any. `confirmsAfterMs`: how long it takes to
 * confirm one.
 */
const gateway = { isReady: () => true, takes: true, confirmsAfterMs: 0, got: [] as [Did, string][] };
beforeEach(() => {
  Object.assign(gateway, { isReady: () => true, takes: true, confirmsAfterMs: 0, got: [] });
});

/** Starts the app again, with what was stored before. */
function start(
  isCryptoLeader = true,
  blockedPeers: readonly BlockedPeer[] = [],
  onSaved: (then: () => void) => void = (then) => then(),
  conversations: Conversations = {},
) {
  const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal'), person(GROUP_DID, 'Us', { isGroup: true })];
  const sendControl = async (did: Did, text: string) => {
    if (gateway.takes) gateway.got.push([did, text]);
    if (gateway.confirmsAfterMs) await new Promise((then) => setTimeout(then, gateway.confirmsAfterMs));
    return { outcome: gateway.takes ? ('sent' as const) : ('failed' as const) };
  };
  return createReceipts({
    store: messagingStore({ contacts, blockedPeers, isCryptoLeader, gatewayStatus: 'ok', conversations }),
    services: {
      ...{ sendControl, session: { gateway }, otherDevice: onlyDevice, presenceGuard: notHiding },
      deliveryQueue: { isOpen: (id) => id === 'waits for its turn' },
      stateSaver: { onSaved },
    },
    now: Date.now,
  });
}
const settle = () => vi.advanceTimersByTimeAsync(300);
const read = encodeReceiptControl;
const delivered = encodeDeliveredControl;

test('one receipt covers several messages of a person, and is not sent again after a restart', async () => {
  writeLocalJson(LAST_RECEIPT_KEY, { [BEA.toUpperCase()]: T + 0.7, [BEA]: T - 5, [CAL]: 'x' });
  const receipts = start();
  for (const id of [T, T + 1, T + 1, T - 1]) receipts.read(BEA, id);
  receipts.read(BEA, T + 1, GROUP_DID);
  receipts.read(GROUP_DID, T + 1);
  receipts.arrived(BEA, T + 1);
  receipts.arrived(CAL, T + 2);
  receipts.arrived(CAL, T + 3);
  await settle();
  await start().send();
  expect(gateway.got).toEqual([
    [BEA, read(T + 1)],
    [BEA, read(T + 1, GROUP_DID)],
    [CAL, delivered(T + 3)],
  ]);
});

test('a receipt that the gateway did not accept is sent again, with growing pauses and after a restart', async () => {
  gateway.takes = false;
  const first = start();
  first.read(BEA, T);
  first.arrived(CAL, T + 1);
  await settle();
  gateway.takes = true;
  await vi.advanceTimersByTimeAsync(2_000);
  expect(gateway.got.splice(0)).toEqual([
    [BEA, read(T)],
    [CAL, delivered(T + 1)],
  ]);

  gateway.takes = false;
  first.read(BEA, T + 2);
  first.arrived(CAL, T + 3);
  gateway.isReady = () => false;
  await settle();
  gateway.takes = true;
  await start().send();
  expect(gateway.got).toEqual([
    [BEA, read(T + 2)],
    [CAL, delivered(T + 3)],
  ]);
});

test('a person who was blocked meanwhile gets no receipts, except in groups that both belong to', async () => {
  gateway.takes = false;
  const receipts = start();
  receipts.read(BEA, T);
  receipts.read(BEA, T + 1, GROUP_DID);
  receipts.arrived(CAL, T + 1);
  await settle();
  gateway.takes = true;
  const blocked = [BEA, CAL].map((did) => ({ did, name: '' }));
  await start(true, blocked).send();
  expect(gateway.got.splice(0)).toEqual([[BEA, read(T + 1, GROUP_DID)]]);
  await start().send();
  expect(gateway.got).toEqual([
    [BEA, read(T)],
    [CAL, delivered(T + 1)],
  ]);
});

test('a tab that does not lead leaves receipts to the leading tab', async () => {
  start(false).read(BEA, T);
  await settle();
  expect(gateway.got).toEqual([]);
  await start().send();
  expect(gateway.got).toEqual([[BEA, read(T)]]);
});

test('a message that was read still gets its receipt if another tab, in which the user reads another chat, overwrites the list of read messages', async () => {
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener'] as const) vi.stubGlobal(name, page[name].bind(page));
  gateway.takes = false;
  const receipts = start();
  receipts.read(BEA, T);
  await settle();
  gateway.takes = true;
  const key = 'halvex_due_receipts_v1:read';
  writeLocalJson(key, { [CAL]: T + 1 });
  page.dispatchEvent(Object.assign(new Event('storage'), { key, newValue: '' }));
  await settle();
  expect(gateway.got).toEqual([
    [CAL, read(T + 1)],
    [BEA, read(T)],
  ]);
});

test('no receipt covers a message that could not be processed yet, also after a restart', async () => {
  const receipts = start();
  receipts.arrived(BEA, T);
  receipts.noteFailedDelivery(BEA, 'd2');
  receipts.letPass(BEA);
  receipts.arrived(BEA, T + 3);
  receipts.read(BEA, T + 3);
  receipts.arrived(CAL, T + 3);
  await settle();
  expect(gateway.got.splice(0)).toEqual([
    [BEA, read(T)],
    [CAL, delivered(T + 3)],
  ]);

  const next = start();
  next.noteFailedDelivery(BEA, 'd2');
  await next.send();
  expect(gateway.got).toEqual([]);
  next.forgetFailedDelivery(BEA, 'd2');
  await settle();
  expect(gateway.got).toEqual([[BEA, read(T + 3)]]);
});

test('a person who sends a message again gets another receipt for it', async () => {
  const receipts = start();
  for (const did of [BEA, CAL]) for (const id of [T, T + 1]) receipts.arrived(did, id);
  receipts.read(BEA, T + 1);
  await settle();
  gateway.got.length = 0;
  for (const did of [BEA, CAL]) receipts.arrived(did, T);
  await settle();
  expect(gateway.got).toEqual([
    [BEA, read(T + 1)],
    [CAL, delivered(T)],
  ]);
});

test.each(['never comes again', 'fails again', 'waits for its turn'])(
  'if an arriving message cannot be processed, later ones get no receipt until the app gives it up (after the next login, that message %s)',
  async (what) => {
    const receipts = start();
    receipts.arrived(BEA, T);
    receipts.noteFailedDelivery(BEA, what);
    receipts.letPass(BEA);
    receipts.arrived(BEA, T + 1);
    receipts.loggedIn();
    if (what === 'fails again') receipts.noteFailedDelivery(BEA, what);
    await vi.advanceTimersByTimeAsync(29_000);
    expect(gateway.got).toEqual([[BEA, delivered(T)]]);
    await vi.advanceTimersByTimeAsync(1_000);
    expect(gateway.got.slice(1)).toEqual(what === 'never comes again' ? [[BEA, delivered(T + 1)]] : []);
  },
);

test.each([
  ['arrived', delivered(T + 1)],
  ['read', read(T + 1)],
] as const)(
  'a message that arrives again while its receipt is being sent gets another receipt (kind of receipt: %s)',
  async (what, word) => {
    const receipts = start();
    gateway.confirmsAfterMs = 1_000;
    receipts[what](BEA, T + 1);
    await settle();
    expect(gateway.got.splice(0)).toEqual([[BEA, word]]);
    receipts.arrived(BEA, T);
    await vi.advanceTimersByTimeAsync(5_000);
    expect(gateway.got.at(-1)).toEqual([BEA, word]);
  },
);

test('a request for missing messages does not confirm a message that the last page was closed too early to store', async () => {
  start().follow(BEA, T + 1, T);
  start(true, [], () => {}).follow(BEA, T + 2, T + 1);
  start().loggedIn();
  await settle();
  expect(gateway.got).toEqual([[BEA, delivered(T + 1, [[0, T]])]]);
});

test('a message that arrives after later ones were read does not count as read', async () => {
  const receipts = start();
  const said = async () => {
    await settle();
    return gateway.got.splice(0).map(([, text]) => text);
  };
  receipts.follow(BEA, T, undefined);
  receipts.follow(BEA, T + 2, T + 1);
  receipts.arrived(BEA, T + 2);
  receipts.read(BEA, T + 2);
  expect(await said()).toEqual([read(T + 2, undefined, { missing: [[T, T + 1]] })]);
  receipts.follow(BEA, T + 1, T);
  expect(receipts.wasRead(BEA, T + 1)).toBe(false);
  receipts.arrived(BEA, T + 1);
  expect(await said()).toEqual([read(T + 2, undefined, { stretches: [[T, T + 1]] })]);
  receipts.read(BEA, T + 1);
  expect(await said()).toEqual([read(T + 2)]);

  for (let time = 0; time < 2; time++) receipts.follow(CAL, T, T - 1, GROUP_DID);
  receipts.read(CAL, T, GROUP_DID);
  expect(await said()).toEqual([read(T, GROUP_DID, { missing: [[0, T - 1]] })]);
  receipts.follow(CAL, T - 1, 0, GROUP_DID);

  // A failed message keeps its id when it is sent again, after messages with later ids.
  for (const group of [undefined, GROUP_DID]) {
    receipts.follow(CAL, T + 2, undefined, group);
    receipts.read(CAL, T + 2, group);
    await said();
    for (const comes of ['first', 'once more']) {
      receipts.follow(CAL, T + 1, T + 2, group);
      if (!group) {
        // Another message that Cal has sent could not be processed, and the gateway may deliver it again.
        receipts.noteFailedDelivery(CAL, 'other');
        expect(receipts.wasRead(CAL, T + 1), comes).toBe(comes !== 'first');
        receipts.forgetFailedDelivery(CAL, 'other');
        receipts.arrived(CAL, T + 1);
      }
      expect(await said(), comes).toEqual(
        group ? [] : [read(T + 2, group, comes === 'first' ? { stretches: [[T, T + 1]] } : {})],
      );
      receipts.read(CAL, T + 2, group);
      expect(await said(), comes).toEqual(comes === 'first' ? [read(T + 2, group)] : []);
    }
  }
});

test('if the user reads a late message in another tab, its writer gets a new read receipt', async () => {
  const [leading, other] = [start(), start(false)];
  leading.read(BEA, T + 2);
  await settle();
  other.read(BEA, T + 2);
  leading.follow(BEA, T + 1, 0);
  leading.arrived(BEA, T + 1);
  await settle();
  leading.readElsewhere(new Map([[BEA, T + 1]]));
  await settle();
  expect(gateway.got.at(-1)).toEqual([BEA, read(T + 2)]);
});

test('when one of several missing messages arrives, the receipt asks for the others, also after a restart', async () => {
  let receipts = start();
  const takes = async (id: number, former?: number) => {
    receipts.follow(BEA, id, former);
    receipts.arrived(BEA, id);
    await settle();
    return gateway.got.splice(0);
  };
  await takes(T);
  expect(await takes(T + 99, T + 98)).toEqual([[BEA, delivered(T + 99, [[T, T + 98]])]]);
  expect(await takes(T + 30, T)).toEqual([[BEA, delivered(T + 30, [[T + 30, T + 98]])]]);
  receipts = start();
  expect(await takes(T + 60, T + 30)).toEqual([[BEA, delivered(T + 60, [[T + 60, T + 98]])]]);
  // Bea's app does not name the message before this one, because it has lost all earlier ones. The receipt still asks for the missing
  // messages, so that her app says whether they are lost.
  const gaps = [
    [T + 60, T + 79],
    [T + 80, T + 98],
  ] as const;
  expect(await takes(T + 80, 0)).toEqual([[BEA, delivered(T + 80, gaps)]]);
});

test('the app never asks a sender again for a message that arrived before a missing one, however many messages follow', async () => {
  const receipts = start();
  for (const [group, later] of [
    [GROUP_DID, 12],
    [undefined, 120],
  ] as const) {
    receipts.follow(BEA, T, undefined, group);
    receipts.follow(BEA, T + 2, T + 1, group);
    for (let id = T + 3; id < T + 3 + later; id++) receipts.follow(BEA, id, id - 1, group);
    receipts.read(BEA, T + 9, group);
    await settle();
    expect(gateway.got.splice(0)).toEqual([[BEA, read(T + 9, group, { missing: [[T, T + 1]] })]]);
  }
});

test('stored receipts take little space even if many people write, and none is sent twice', async () => {
  const receipts = start();
  const groups = Array.from({ length: 40 }, (_, i) => `did:quor:group:${i.toString(16).padStart(16, '0')}`);
  const members = Array.from({ length: 50 }, (_, i) => `did:quor:${i.toString(16).padStart(32, '0')}`);
  for (const [i, group] of groups.entries()) {
    for (const did of members) receipts.follow(did, T + i, undefined, group);
    receipts.readAll(new Map(members.map((did) => [did, T + i])), group);
  }
  const kept = Array.from({ length: localStorage.length }, (_, i) => localStorage.getItem(localStorage.key(i)!)!);
  expect(kept.join('').length).toBeLessThan(160_000);

  await settle();
  await receipts.send();
  expect(gateway.got.splice(0).at(-1)).toEqual([members.at(-1), read(T + 39, groups.at(-1))]);
  await start().send();
  expect(gateway.got).toEqual([]);
});

test('if a message arrived but is not stored yet, the app asks its sender for it again only after a reload', async () => {
  const saves: (() => void)[] = [];
  const receipts = start(true, [], (then) => void saves.push(then));
  // The last argument says that none of Bea's earlier messages are missing.
  receipts.follow(BEA, T, T - 1, undefined, () => []);
  for (const id of [T + 1, T + 2]) receipts.follow(BEA, id, id - 1);
  receipts.arrived(BEA, T + 2);
  for (const group of [undefined, GROUP_DID]) receipts.follow(CAL, T, 0, group);
  for (const save of saves.slice(0, -2)) save();
  await settle();
  expect(gateway.got).toEqual([[BEA, delivered(T + 2)]]);

  const next = start();
  next.follow(CAL, T + 1, T);
  next.arrived(CAL, T + 1);
  // Now the gateway has also lost a message that Cal sent to the group.
  next.follow(CAL, T + 2, T + 1, GROUP_DID);
  next.read(CAL, T + 2, GROUP_DID);
  await settle();
  expect(gateway.got.slice(-2)).toEqual([
    [CAL, read(T + 2, GROUP_DID, { missing: [[0, T + 1]] })],
    [CAL, delivered(T + 1, [[0, T]])],
  ]);
});

test('if the page closed before a message was stored, the app asks its sender for it again, although the next one arrives a second time', async () => {
  const closed = start(true, [], () => {});
  for (let id = T; id < T + 20; id++) closed.follow(BEA, id, id - 1, undefined, () => []);
  const next = start();
  next.follow(BEA, T + 1, T);
  next.arrived(BEA, T + 1);
  await settle();
  expect(gateway.got).toEqual([[BEA, delivered(T + 1, [[0, T]])]]);
});

test.each([undefined, GROUP_DID])(
  'a message that was read counts as read for its writer only once it is stored, also after a reload (group: %s)',
  async (group) => {
    const saves: (() => void)[] = [];
    const open = () => start(true, [], (then) => void saves.push(then));
    const saveAll = () => saves.splice(0).forEach((save) => void save());
    const closed = open();
    closed.follow(BEA, T, undefined, group);
    saveAll();
    closed.follow(BEA, T + 1, T, group);
    closed.read(BEA, T + 1, group);
    await settle();
    expect(gateway.got).toEqual([[BEA, read(T, group)]]);

    saves.length = 0;
    const next = open();
    await next.send();
    expect(gateway.got).toHaveLength(1);
    next.follow(BEA, T + 1, T, group);
    await settle();
    expect(gateway.got).toHaveLength(1);
    saveAll();
    await settle();
    expect(gateway.got.slice(1)).toEqual([[BEA, read(T + 1, group)]]);
  },
);

test('a message that was read is reported as read even if the browser was ended before it wrote its last changes of the local storage', async () => {
  // The page has stored the message, but the local storage still says that it has not.
  start(true, [], () => {}).follow(BEA, T, undefined);
  const next = start(true, [], undefined, { [BEA]: [message(T, 'hi', { senderDid: BEA })] });
  next.read(BEA, T);
  await settle();
  expect(gateway.got).toEqual([[BEA, read(T)]]);
});

test("a friend's app gets no further receipt after it has said that it cannot send the missing messages", async () => {
  gateway.confirmsAfterMs = 500;
  const receipts = start();
  receipts.follow(BEA, T + 1, T);
  receipts.arrived(BEA, T + 1);
  await settle();
  // The friend's app can answer the receipt before the gateway has confirmed it to this device.
  receipts.closeGaps(BEA, [[0, T]]);
  await vi.advanceTimersByTimeAsync(5_000);
  receipts.arrived(CAL, T + 2);
  await settle();
  expect(gateway.got).toEqual([
    [BEA, delivered(T + 1, [[0, T]])],
    [CAL, delivered(T + 2)],
  ]);
});

test('a message that arrived late, and was read in another tab while a receipt was being sent, is reported as read', async () => {
  const receipts = start();
  receipts.follow(BEA, T + 1, T);
  receipts.read(BEA, T + 1);
  await settle();
  gateway.confirmsAfterMs = 500;
  receipts.follow(BEA, T, 0);
  await settle();
  start(false).read(BEA, T + 1);
  await vi.advanceTimersByTimeAsync(1_000);
  gateway.confirmsAfterMs = 0;
  await receipts.send();
  const late = { missing: [], unseen: [], stretches: [[T - 1, T]] as [number, number][] };
  expect(gateway.got.slice(1)).toEqual([
    [BEA, read(T + 1, undefined, late)],
    [BEA, read(T + 1)],
  ]);
});
