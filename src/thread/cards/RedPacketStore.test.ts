/*
 * Checks the red packet store through its public methods, from the arrival of a message to claims,
 * other people's claims and refusals. Packets enter through the real message parser, so its
 * defaults and the store's own checks are tested together. Claims then change the stored record,
 * and later steps in a test depend on the earlier ones.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { onWindowEvent } from '../../foundation/windowEvents';
import { parseStructuredBody, type RedPacketBody } from '../../protocol/structuredBody';
import { type NewRedPacket, type RedPacketRecord, RedPacketStore as store } from './RedPacketStore';

// Several tests reuse the id "p", and the store keeps a packet it already knows, so each test has
// to start without stored packets.
beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

/** Stores a red packet (a gift of money) from a message, as the app of a group member does who receives that message. */
function arrive(more: object = {}): RedPacketRecord | null {
  // Fields in `more` come last and win, so a test names only what differs from three shares of 1
  // USDT.
  const packet = { packetId: 'p', senderDid: 'ada', tokenSymbol: 'USDT', totalAmount: 1, totalCount: 3, ...more };
  const body = parseStructuredBody(JSON.stringify({ type: 'red_packet_v1', ...packet })) as RedPacketBody;
  return store.initFromStructuredPacket(body);
}
const claim = (who: string, packetId = 'p') => store.claimRedPacket(packetId, who, who.toUpperCase());
const code = (result: { success: boolean; errorCode?: string }) => (result.success ? 'ok' : result.errorCode);

test('equal shares of a red packet (gift of money) add up to its amount, and the largest is marked once all are claimed', () => {
  arrive({ packetType: 'equal' });
  // A third of 1 is rounded to 0.3333. After two claims 0.3334 remains, and the last person gets
  // all of it, so rounding loses nothing.
  expect(['a', 'b', 'c'].map((who) => claim(who))).toMatchObject([
    { amount: 0.3333, packet: { claims: [{ isLuckyStar: false }] } },
    { amount: 0.3333 },
    { amount: 0.3334, packet: { isFinished: true, remainingAmount: 0 } },
  ]);
  expect(store.getRedPacket('p')?.claims.map(({ isLuckyStar }) => isLuckyStar)).toEqual([false, false, true]);
  // The store looks for an earlier claim before it checks whether shares are left, so "a" hears of
  // the own claim although the packet is finished.
  expect([code(claim('a')), code(claim('d')), code(claim('a', 'q'))]).toEqual([
    'already_claimed',
    'all_claimed',
    'not_found',
  ]);
});

test('random shares of a red packet (gift of money) are at least 0.01 each, and add up to its amount', () => {
  // Shares are drawn at random, so one round proves little. The amounts run from 0.05, where 0.03
  // is reserved for the three minimum shares, up to 2.04.
  for (let round = 0; round < 200; round++) {
    const packetId = `p${round}`;
    arrive({ packetId, totalAmount: 0.05 + round / 100 });
    for (const who of ['a', 'b', 'c']) claim(who, packetId);
    const { claims, isFinished, totalAmount } = store.getRedPacket(packetId)!;
    expect(isFinished).toBe(true);
    for (const { amount } of claims) expect(amount).toBeGreaterThanOrEqual(0.01);
    // Adding fractions leaves tiny binary errors, so the sum may differ by less than 0.00005.
    expect(claims.reduce((sum, { amount }) => sum + amount, 0)).toBeCloseTo(totalAmount, 4);
  }
});

test('a red packet (gift of money) for one person can be claimed only by that person, and only once', () => {
  arrive({ packetType: 'exclusive', exclusiveDid: 'bea', exclusiveName: 'Bea', totalCount: 1 });
  expect(claim('cal')).toMatchObject({ errorCode: 'exclusive_mismatch', params: { target: 'Bea' } });
  // A real event target stands behind the global functions, so the store's update event reaches
  // the listener below. The methods are bound because they are called without their object.
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const)
    vi.stubGlobal(name, page[name].bind(page));
  const again: unknown[] = [];
  // The listener runs while the first claim is still being stored and holds its lock, so the
  // nested claim must be turned away.
  const stop = onWindowEvent('quor_redpacket_updated', () => again.push(code(claim('bea'))));
  expect(claim('bea')).toMatchObject({ success: true, amount: 1 });
  stop();
  expect(again).toEqual(['claim_in_progress']);
  // The lock is released once the claim returns. A leftover lock would block this person's later
  // attempts.
  expect(store.isClaiming('p', 'bea')).toBe(false);
});

test("invalid amounts in other people's red packets (gifts of money) are ignored", () => {
  for (const wrong of [{ totalAmount: 0 }, { totalAmount: -5 }, { totalCount: 0 }, { totalCount: 1.5 }])
    expect(arrive(wrong)).toBe(null);
  // An inherited property name must not be mistaken for a stored packet.
  expect(store.getRedPacket('__proto__')).toBe(null);
  arrive();
  const told = (claimerDid: string, amount: number) =>
    store.recordRemoteClaim({
      ...{ type: 'red_packet_claim_v1', packetId: 'p', groupId: 'g', senderDid: 'ada', senderName: 'Ada' },
      ...{ claimerDid, claimerName: '', amount, tokenSymbol: 'USDT', timestamp: 1, isFinished: false },
    });
  // An invalid amount leaves the packet as it was, and the unchanged record is returned.
  expect(told('a', -1)?.claims).toEqual([]);
  expect(told('a', Number.NaN)?.claims).toEqual([]);
  expect(told('a', 0.4)).toMatchObject({ remainingAmount: 0.6, remainingCount: 2 });
  // The same claimer counts once, so repeating the message does not subtract 0.4 again.
  expect(told('a', 0.4)).toMatchObject({ remainingAmount: 0.6, remainingCount: 2 });
  // 9 is more than the remaining 0.6. The rest stops at zero instead of going negative, which
  // finishes the packet although one share is unclaimed.
  expect(told('b', 9)).toMatchObject({ remainingAmount: 0, isFinished: true });
});

test('red packets (gifts of money) can be neither created nor refunded, because the app has no wallet', () => {
  const wish: NewRedPacket = {
    ...{ groupId: 'g', senderDid: 'ada', senderName: 'Ada', type: 'lucky', tokenSymbol: 'USDT' },
    ...{ totalAmount: 1, totalCount: 3 },
  };
  // Each entry spoils one field of a valid wish. 0.002 for three people is about 0.0007 each,
  // below the limit of 0.001. The empty entry leaves the wish valid, so only the missing wallet
  // stands in the way.
  const cases: [Partial<NewRedPacket>, string][] = [
    [{ totalAmount: 0 }, 'amount_invalid'],
    [{ totalCount: 1.5 }, 'count_invalid'],
    [{ totalAmount: 0.002 }, 'amount_too_small'],
    [{ type: 'exclusive' }, 'exclusive_recipient_required'],
    [{}, 'web3_disabled_vell'],
  ];
  for (const [more, why] of cases) expect(code(store.createRedPacket({ ...wish, ...more }))).toBe(why);
  arrive();
  // Only the sender gets as far as the wallet refusal; anybody else is stopped before it.
  expect(['bea', 'ada'].map((who) => code(store.refundRedPacket('p', who)))).toEqual([
    'unauthorized',
    'web3_disabled_vell',
  ]);
});
