/*
 * Turns the text of a message into a typed card, and cards into text. `parseStructuredBody` first
 * searches the text for a known kind, then parses the JSON and hands its fields to the parser in
 * the table whose key equals `type`. The parsers treat each field as unknown input: without a
 * required one they return null, while others fall back to a default or stay undefined. The list
 * of kinds and the body types are derived from the table, so a new parser extends them too. The
 * encoders share one function that accepts just these bodies.
 */
import { normalizeDid } from '../foundation/did';
import { readNickname } from '../foundation/nickname';
import {
  type Fields,
  numberInRange,
  parseFields,
  readDid,
  readFields,
  readGroupId,
  readLine,
  readNumber,
  readOneOf,
  readText,
  type Sparse,
} from '../foundation/readers';
import type { Did } from '../foundation/records';
import { type FileManifest, readManifest } from './fileOffer';

export type LocationBody = { type: 'location_v1'; lat: number; lon: number; accuracyM?: number; label?: string };
export type ContactCardBody = { type: 'card_v1'; did: Did; nickname: string };
export type FileOfferBody = { type: 'p2p_file_offer_v1'; manifest: FileManifest };

/**
 * The fallback replaces only what the reader turned down. Because of `??`, an empty string or a 0
 * that the reader returns is kept.
 */
const text = (value: unknown, fallback = '') => readText(value) ?? fallback;
const number = (value: unknown, fallback = 0) => readNumber(value) ?? fallback;

/** One parser for each kind of card, such as a location, a contact card or a file offer. It returns null if a required field is missing. */
const MESSAGE_CARD_PARSERS = {
  location_v1(fields: Fields): LocationBody | null {
    const [lat, lon] = [numberInRange(fields.lat, -90, 90), numberInRange(fields.lon, -180, 180)];
    // Compares with null, because 0 is a valid coordinate: a place at latitude 0 and longitude 0
    // must not be dropped.
    if (lat === null || lon === null) return null;
    return {
      type: 'location_v1',
      lat,
      lon,
      accuracyM: readNumber(fields.accuracyM),
      label: readLine(fields.label, 80),
    };
  },
  card_v1(fields: Fields): ContactCardBody | null {
    const [did, nickname] = [readDid(fields.did), readNickname(fields.nickname) ?? ''];
    // A missing DID becomes an empty string, which fails this test too, so `did!` below cannot be
    // undefined. Upper case is accepted here, and `normalizeDid` then turns 'DID:QUOR:A' into
    // 'did:quor:a'.
    if (!/^did:/i.test(did ?? '')) return null;
    // A nickname that looks like a DID is dropped. Otherwise a card for one DID could show a
    // different one as its name.
    return { type: 'card_v1', did: normalizeDid(did!), nickname: /^did:/i.test(nickname) ? '' : nickname };
  },
  crypto_transfer_v1(fields: Fields) {
    const [txId, token, amount] = [readText(fields.txId), readText(fields.token), readNumber(fields.amount)];
    if (txId === undefined || token === undefined || amount === undefined) return null;
    // Without a usable `usdValue`, the amount stands in for it, so an amount of 5 gives 5. Any
    // status but 'completed' is read as 'pending'. A missing timestamp becomes the time of
    // parsing, so parsing the same text again later gives another value.
    return {
      type: 'crypto_transfer_v1' as const,
      txId,
      token,
      amount,
      usdValue: number(fields.usdValue, amount),
      senderDid: readDid(fields.senderDid) ?? '',
      senderName: readNickname(fields.senderName),
      recipientDid: readDid(fields.recipientDid) ?? '',
      note: readText(fields.note),
      isGasless: Boolean(fields.isGasless),
      status: readOneOf(fields.status, ['completed']) ?? ('pending' as const),
      timestamp: number(fields.timestamp, Date.now()),
    };
  },
  red_packet_v1(fields: Fields) {
    const [packetId, tokenSymbol] = [readText(fields.packetId), readText(fields.tokenSymbol)];
    const totalAmount = readNumber(fields.totalAmount);
    if (packetId === undefined || tokenSymbol === undefined || totalAmount === undefined) return null;
    // The three fields checked above are required; the rest have fallbacks. An unknown
    // `packetType` is read as 'lucky', and a missing count as 1.
    return {
      type: 'red_packet_v1' as const,
      packetId,
      groupId: readGroupId(fields.groupId) ?? '',
      senderDid: readDid(fields.senderDid) ?? '',
      senderName: readNickname(fields.senderName) ?? 'QuorUser',
      packetType: readOneOf(fields.packetType, ['exclusive', 'equal']) ?? ('lucky' as const),
      exclusiveDid: readDid(fields.exclusiveDid),
      exclusiveName: readNickname(fields.exclusiveName),
      tokenSymbol,
      totalAmount,
      totalCount: number(fields.totalCount, 1),
      greetings: text(fields.greetings),
      timestamp: number(fields.timestamp, Date.now()),
    };
  },
  red_packet_claim_v1(fields: Fields) {
    const [packetId, claimerDid] = [readText(fields.packetId), readDid(fields.claimerDid)];
    const amount = readNumber(fields.amount);
    if (packetId === undefined || claimerDid === undefined || amount === undefined) return null;
    // Here the claimer must be known, but a missing sender only becomes an empty string, and
    // missing names become 'QuorUser'.
    return {
      type: 'red_packet_claim_v1' as const,
      packetId,
      groupId: readGroupId(fields.groupId) ?? '',
      senderDid: readDid(fields.senderDid) ?? '',
      senderName: readNickname(fields.senderName) ?? 'QuorUser',
      claimerDid,
      claimerName: readNickname(fields.claimerName) ?? 'QuorUser',
      amount,
      tokenSymbol: text(fields.tokenSymbol, 'USDT'),
      timestamp: number(fields.timestamp, Date.now()),
      isFinished: Boolean(fields.isFinished),
    };
  },
  p2p_file_offer_v1(fields: Fields): FileOfferBody | null {
    const manifest = readFields(fields.manifest);
    // Only the manifest object itself is required; an array does not count as one. `readManifest`
    // deals with the single fields, so a file name that is an object becomes an empty string
    // instead of spoiling the card.
    return manifest && { type: 'p2p_file_offer_v1', manifest: readManifest(manifest) };
  },
  alpha_strategy_v1(fields: Fields) {
    const symbol = readText(fields.symbol);
    if (symbol === undefined) return null;
    // Only the symbol is required. An action other than 'SHORT', even an unknown one, is read as
    // 'LONG'.
    return {
      type: 'alpha_strategy_v1' as const,
      symbol: symbol.toUpperCase(),
      action: readOneOf(fields.action, ['SHORT']) ?? ('LONG' as const),
      entryPrice: text(fields.entryPrice, '现价'),
      targetPrice: text(fields.targetPrice),
      stopLoss: text(fields.stopLoss),
      score: number(fields.score, 95),
      shieldReport: text(fields.shieldReport, 'AI护航盾评级：健康'),
      expectedGain: text(fields.expectedGain, '+15%'),
      maxLoss: text(fields.maxLoss, '-5%'),
      authorNickname: readNickname(fields.authorNickname),
      authorDid: readDid(fields.authorDid),
      timestamp: number(fields.timestamp, Date.now()),
    };
  },
};

type Kind = keyof typeof MESSAGE_CARD_PARSERS;
/**
 * `Object.keys` is typed as plain strings, so the cast restores the exact kinds. It holds as long
 * as the table is not extended at runtime.
 */
const MESSAGE_CARD_TYPES = Object.keys(MESSAGE_CARD_PARSERS) as Kind[];
/**
 * Takes the type of a body from what its parser returns, without the null, so the two cannot drift
 * apart.
 */
type Body<K extends Kind> = Sparse<NonNullable<ReturnType<(typeof MESSAGE_CARD_PARSERS)[K]>>>;

export type StructuredBody = Body<Kind>;
export type TransferBody = Body<'crypto_transfer_v1'>;
export type RedPacketBody = Body<'red_packet_v1'>;
export type RedPacketClaimBody = Body<'red_packet_claim_v1'>;
export type StrategyBody = Body<'alpha_strategy_v1'>;

/**
 * A null result means that the message is shown as plain text. Even one blank before the brace has
 * this effect.
 */
export function parseStructuredBody(body: string): StructuredBody | null {
  // Whether the text could be a card, such as a location. It is not parsed, because most messages are plain text.
  if (!body.startsWith('{') || !MESSAGE_CARD_TYPES.some((kind) => body.includes(kind))) return null;
  const fields = parseFields(body);
  // The search above can hit a kind anywhere in the text: '{"type":"other","note":"card_v1"}'
  // passes it and is turned down here. This check also keeps a `type` such as 'toString' from
  // picking a function that the table inherits.
  const kind = readOneOf(fields?.type, MESSAGE_CARD_TYPES);
  return fields && kind ? MESSAGE_CARD_PARSERS[kind](fields) : null;
}

/**
 * `JSON.stringify` leaves out keys whose value is undefined, so optional fields that are not set
 * do not appear in the message.
 */
const encodeBody = (body: StructuredBody): string => JSON.stringify(body);

/**
 * An empty label is turned into undefined, so that its key is omitted. The range of the
 * coordinates is not checked here but when the message is read.
 */
export const encodeLocationBody = ({ lat, lon, accuracyM, label }: Omit<LocationBody, 'type'>): string =>
  encodeBody({ type: 'location_v1', lat, lon, accuracyM, label: label || undefined });

export const encodeCardBody = ({ did, nickname }: Omit<ContactCardBody, 'type'>): string =>
  encodeBody({ type: 'card_v1', did, nickname });

export const encodeP2pFileOffer = (manifest: FileManifest): string =>
  encodeBody({ type: 'p2p_file_offer_v1', manifest });
