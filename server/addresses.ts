/** Reads addresses, and finds the one that stands for whoever asks. */
import { isIP, isIPv4 } from 'node:net';
import { createNetworks } from './networks';

/** The end of an IPv6 address may be written as IPv4. */
function hexOf(group: string): string[] {
  if (!isIPv4(group)) return [group];
  const digits = Buffer.from(group.split('.').map(Number)).toString('hex');
  return [digits.slice(0, 4), digits.slice(4)];
}

/** As they travel: 4 bytes, or 16 of IPv6. */
export function bytesOf(address: string): Buffer {
  if (isIPv4(address)) return Buffer.from(address.split('.').map(Number));
  const [head = '', tail] = address.replace(/%.*/, '').split('::');
  const groups = (part: string) => (part ? part.split(':').flatMap(hexOf) : []);
  const [left, right] = [groups(head), groups(tail ?? '')];
  const zeros = tail === undefined ? 0 : 8 - left.length - right.length;
  const all = [...left, ...Array<string>(zeros).fill('0'), ...right];
  return Buffer.from(all.map((group) => group.padStart(4, '0')).join(''), 'hex');
}

/** IPv4 in its own form, also when it comes through a socket that speaks both. Some proxies name the port, too. */
export const plainAddress = (address = '') =>
  address
    .trim()
    .replace(/^\[(.*)\](?::\d+)?$|^([\d.]+):\d+$/, '$1$2')
    .replace(/^::ffff:(?=\d+\.)/i, '');

/**
 * Whom to count a request for: the address that connected or, behind a trusted proxy, the last one in X-Forwarded-For
 * that is not a trusted proxy itself. An IPv6 user owns a whole /64 network, which counts as one.
 */
export function createAddressReader(trustedProxies: readonly string[]) {
  const isTrusted = createNetworks(trustedProxies);
  return (connected: string | undefined, forwardedFor: string | string[] | undefined): string => {
    let address = plainAddress(connected);
    // Thousands may stand there, which are nobody's business but a proxy's.
    const hops = isTrusted(address) ? [forwardedFor ?? []].flat().join(',').split(',') : [];
    while (isTrusted(address) && hops.length) address = plainAddress(hops.pop()) || address;
    if (isIP(address) === 6) return networkOf(address);
    // Those whom a proxy does not name are one.
    return isIP(address) ? address : '';
  };
}

/** Where somebody is, and by how much its limits are wider than those of one address. */
export type Network = { name: string; times: number };
/** When there are more, those that were not asked for since the last time are forgotten. */
const MOST_KNOWN = 20_000;
let known = new Map<string, readonly Network[]>();
let knownBefore = known;

/** The address, and what lies around it: an IPv6 line often has 256 networks of /64, and whoever runs a server has more. */
export function networksOf(address: string): readonly Network[] {
  const found = known.get(address);
  if (found) return found;
  const networks = knownBefore.get(address) ?? findNetworks(address);
  if (known.size >= MOST_KNOWN) {
    knownBefore = known;
    known = new Map();
  }
  known.set(address, networks);
  return networks;
}

function findNetworks(address: string): readonly Network[] {
  const groups = address.split(':');
  const networks = [{ name: address, times: 1 }];
  if (groups.length === 4) {
    const site = groups.slice(0, 3).join(':');
    networks.push({ name: `${site}:${Number.parseInt(groups[3]!, 16) >> 8}/56`, times: 2 });
    networks.push({ name: `${site}/48`, times: 4 });
  }
  return networks;
}

/** The widest network that counts as one. */
export const surroundingsOf = (address: string): string => networksOf(address).at(-1)!.name;

function networkOf(address: string): string {
  const bytes = bytesOf(address);
  return [0, 2, 4, 6].map((at) => bytes.readUInt16BE(at).toString(16)).join(':');
}
