/**
 * The red packets (gifts of money) from messages on this device, and who claimed a share of each. The app has no wallet, so it never pays
 * any money, and refuses to create or refund red packets.
 */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import { randomHex, randomIntBelow } from '../../foundation/bytes';
import { readFields } from '../../foundation/readers';
import type { Did, GroupId } from '../../foundation/records';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import type { RedPacketBody, RedPacketClaimBody } from '../../protocol/structuredBody';

const RED_PACKETS_STORAGE_KEY = 'quor_red_packets_v1';
const MIN_RANDOM_RED_PACKET_SHARE = 0.01;
/** If no more than this amount remains in a red packet (a gift of money), it comes from rounding, and counts as zero. */
const RED_PACKET_REMAINDER_THAT_COUNTS_AS_ZERO = 0.0001;

declare module '../../foundation/windowEvents' {
  interface WindowEvents {
    quor_redpacket_updated: { packetId: string };
  }
}

export type RedPacketType = 'lucky' | 'equal' | 'exclusive';
export type RedPacketClaim = {
  claimerDid: Did;
  claimerName: string;
  amount: number;
  timestamp: number;
  /** Whether this is the largest share of the red packet (a gift of money). False as long as there are unclaimed shares. */
  isLuckyStar: boolean;
};
export type RedPacketRecord = {
  packetId: string;
  groupId: GroupId;
  senderDid: Did;
  senderName: string;
  type: RedPacketType;
  exclusiveDid?: Did;
  exclusiveName?: string;
  tokenSymbol: string;
  totalAmount: number;
  totalCount: number;
  remainingAmount: number;
  remainingCount: number;
  greetings: string;
  timestamp: number;
  claims: readonly RedPacketClaim[];
  isFinished: boolean;
};

type Refusal = {
  success: false;
  errorCode: string;
  debugError?: string;
  params?: Readonly<Record<string, string>>;
  packet?: RedPacketRecord;
};
export type ClaimResult = Refusal | { success: true; amount: number; packet: RedPacketRecord };
export type NewRedPacket = Pick<
  RedPacketRecord,
  'groupId' | 'senderDid' | 'senderName' | 'type' | 'tokenSymbol' | 'totalAmount' | 'totalCount' | 'exclusiveDid'
>;

const refuse = (errorCode: string, more: Omit<Refusal, 'success' | 'errorCode'> = {}): Refusal => ({
  ...{ success: false, errorCode },
  ...more,
});

const roundTo4Decimals = (amount: number): number => Number(amount.toFixed(4));
/** Whether a value can be an amount of money. Amounts also come from other people's messages, so they may be invalid. */
const isAmount = (amount: number): boolean => Number.isFinite(amount) && amount > 0;
const isCount = (count: number): boolean => Number.isInteger(count) && count > 0;

/** All stored red packets by id. This is a `Map`, because a plain object would also find inherited names such as "constructor". */
const readAll = (): Map<string, RedPacketRecord> =>
  new Map(
    Object.entries(readFields(readLocalJson(RED_PACKETS_STORAGE_KEY)) ?? {}).filter(
      (entry): entry is [string, RedPacketRecord] => Array.isArray(readFields(entry[1])?.claims),
    ),
  );

const getRedPacket = (packetId: string): RedPacketRecord | null => readAll().get(packetId) ?? null;

/** Stores a red packet (a gift of money). Throws if the device has no room for it. */
function saveRedPacket(record: RedPacketRecord): void {
  const packets = readAll().set(record.packetId, record);
  if (!writeLocalJson(RED_PACKETS_STORAGE_KEY, Object.fromEntries(packets))) throw new Error('Red packet not stored');
  dispatchWindowEvent('quor_redpacket_updated', { packetId: record.packetId });
}

const hasClaimOf = (packet: RedPacketRecord, did: Did) => packet.claims.some(({ claimerDid }) => claimerDid === did);

function withClaim(
  packet: RedPacketRecord,
  claim: Omit<RedPacketClaim, 'isLuckyStar'>,
  isLast = false,
): RedPacketRecord {
  const remainingAmount = roundTo4Decimals(Math.max(0, packet.remainingAmount - claim.amount));
  const remainingCount = Math.max(0, packet.remainingCount - 1);
  const isFinished = isLast || remainingCount === 0 || remainingAmount <= RED_PACKET_REMAINDER_THAT_COUNTS_AS_ZERO;
  const claims = [...packet.claims, claim];
  const largest = Math.max(...claims.map(({ amount }) => amount));
  return {
    ...{ ...packet, remainingAmount, remainingCount, isFinished },
    claims: claims.map((one) => ({ ...one, isLuckyStar: isFinished && one.amount === largest })),
  };
}

/**
 * How much the next person who claims a share of the red packet gets. If the shares are random, at least the minimum is left for each of
 * the remaining people.
 */
function shareOf({ type, totalAmount, totalCount, remainingAmount, remainingCount }: RedPacketRecord): number {
  if (type === 'exclusive' || remainingCount === 1) return roundTo4Decimals(remainingAmount);
  if (type === 'equal') return roundTo4Decimals(Math.min(totalAmount / totalCount, remainingAmount));
  const ceiling = (remainingAmount / remainingCount) * 2;
  const drawn =
    MIN_RANDOM_RED_PACKET_SHARE + (randomIntBelow(1_000_000) / 1_000_000) * (ceiling - MIN_RANDOM_RED_PACKET_SHARE);
  const share = roundTo4Decimals(Math.min(drawn, remainingAmount - (remainingCount - 1) * MIN_RANDOM_RED_PACKET_SHARE));
  return share > 0 ? share : MIN_RANDOM_RED_PACKET_SHARE;
}

/**
 * Which claims to shares of red packets (gifts of money) are being stored, each as "packet id:claimer's DID". While a claim is stored,
 * listeners are called, and without this they could make the same claim again.
 */
const claimingLocks = new Set<string>();

function claim(packet: RedPacketRecord, claimerDid: Did, claimerName: string): ClaimResult {
  const { exclusiveDid, exclusiveName } = packet;
  if (packet.type === 'exclusive' && exclusiveDid && exclusiveDid !== claimerDid)
    return refuse('exclusive_mismatch', {
      params: { target: exclusiveName || 'exclusive member' },
      debugError: `This exclusive red packet can only be claimed by @${exclusiveName || 'the designated recipient'}`,
      packet,
    });
  if (hasClaimOf(packet, claimerDid))
    return refuse('already_claimed', { debugError: 'You have already claimed this red packet', packet });
  if (
    packet.isFinished ||
    packet.remainingCount <= 0 ||
    packet.remainingAmount <= RED_PACKET_REMAINDER_THAT_COUNTS_AS_ZERO
  )
    return refuse('all_claimed', { debugError: 'All red packets have been claimed!', packet });
  const amount = shareOf(packet);
  const next = withClaim(packet, { claimerDid, claimerName, amount, timestamp: Date.now() });
  saveRedPacket(next);
  return { success: true, amount, packet: next };
}

export const RedPacketStore = {
  getAllRedPackets: (): Readonly<Record<string, RedPacketRecord>> => Object.fromEntries(readAll()),
  getRedPacket,
  saveRedPacket,
  isClaiming: (packetId: string, claimerDid: Did): boolean => claimingLocks.has(`${packetId}:${claimerDid}`),

  hasClaimed(packetId: string, claimerDid: Did): boolean {
    const packet = getRedPacket(packetId);
    return packet !== null && hasClaimOf(packet, claimerDid);
  },

  /**
   * Always refuses to create a red packet (a gift of money), because the app has no wallet. If the input is invalid, the refusal names that as its reason.
   */
  createRedPacket({ type, totalAmount, totalCount, exclusiveDid }: NewRedPacket): Refusal {
    const count = type === 'exclusive' ? 1 : totalCount;
    if (!isAmount(totalAmount)) return refuse('amount_invalid');
    if (!isCount(count)) return refuse('count_invalid');
    if (type !== 'exclusive' && totalAmount / count < 0.001) return refuse('amount_too_small');
    if (type === 'exclusive' && !exclusiveDid) return refuse('exclusive_recipient_required');
    const id = `rp_${Date.now()}_${randomHex(4)}`;
    return refuse('web3_disabled_vell', { debugError: `Red packet creation disabled in Vell edition (${id})` });
  },

  /** Stores the red packet from a message, unless it is stored already. Returns null if its amount or its number of shares is invalid. */
  initFromStructuredPacket({ type: _, packetType, ...body }: RedPacketBody): RedPacketRecord | null {
    const known = getRedPacket(body.packetId);
    if (known) return known;
    if (!isAmount(body.totalAmount) || !isCount(body.totalCount)) return null;
    const record: RedPacketRecord = {
      ...body,
      type: packetType,
      remainingAmount: body.totalAmount,
      remainingCount: body.totalCount,
      greetings: body.greetings.trim() || 'Best wishes and good fortune!',
      claims: [],
      isFinished: false,
    };
    saveRedPacket(record);
    return record;
  },

  claimRedPacket(packetId: string, claimerDid: Did, claimerName: string, fallback?: RedPacketRecord): ClaimResult {
    const lock = `${packetId}:${claimerDid}`;
    if (claimingLocks.has(lock)) return refuse('claim_in_progress', { debugError: 'Claim already in progress' });
    claimingLocks.add(lock);
    try {
      const stored = getRedPacket(packetId);
      if (!stored && fallback) saveRedPacket(fallback);
      const packet = stored ?? fallback;
      return packet
        ? claim(packet, claimerDid, claimerName)
        : refuse('not_found', { debugError: 'Red packet not found or expired' });
    } finally {
      claimingLocks.delete(lock);
    }
  },

  /** Stores a claim from another person's message: which share of a red packet they say they received. */
  recordRemoteClaim(body: RedPacketClaimBody): RedPacketRecord | null {
    const { packetId, claimerDid, claimerName, amount, timestamp, isFinished } = body;
    const packet = getRedPacket(packetId);
    if (!packet || !isAmount(amount) || hasClaimOf(packet, claimerDid)) return packet;
    const next = withClaim(packet, { claimerDid, claimerName, amount, timestamp }, isFinished);
    saveRedPacket(next);
    return next;
  },

  refundRedPacket(packetId: string, requesterDid: Did): Refusal {
    const packet = getRedPacket(packetId);
    if (!packet) return refuse('not_found');
    if (packet.senderDid !== requesterDid) return refuse('unauthorized');
    return refuse(packet.remainingAmount > 0 ? 'web3_disabled_vell' : 'no_balance_to_refund');
  },
};
