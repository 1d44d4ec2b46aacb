/** Parses IP addresses, and finds the address whose limits a request uses up. */
import { isIP, isIPv4 } from 'node:net';
import { createNetworks } from './networks';

/**
 * Returns one part of an IPv6 address as hexadecimal numbers. The last part may be written like an IPv4 address, which stands for two
 * numbers.
 */
function hexGroupsOf(group: string): string[] {
  if (!isIPv4(group)) return [group];
  const digits = Buffer.from(group.split('.').map(Number)).toString('hex');
  return [digits.slice(0, 4), digits.slice(4)];
}

/** Converts an IP address from text to the bytes that are sent over the network: 4 for IPv4, 16 for IPv6. */
export function bytesOf(address: string): Buffer {
  if (isIPv4(address)) return Buffer.from(address.split('.').map(Number));
  const [head = '', tail] = address.replace(/%.*/, '').split('::');
  const groups = (part: string) => (part ? part.split(':').flatMap(hexGroupsOf) : []);
  const [left, right] = [groups(head), groups(tail ?? '')];
  const zeros = tail === undefined ? 0 : 8 - left.length - right.length;
  const all = [...left, ...Array<string>(zeros).fill('0'), ...right];
  return Buffer.from(all.map((group) => group.padStart(4, '0')).join(''), 'hex');
}

/**
 * Brings an IP address into its plain form: without the port and the brackets that some proxies add, and with an IPv4 address that is
 * written as IPv6 turned back into IPv4.
 */
export const plainAddress = (address = '') =>
  address
    .trim()
    .replace(/^\[(.*)\](?::\d+)?$|^([\d.]+):\d+$/, '$1$2')
    .replace(/^::ffff:(?=\d+\.)/i, '');

/**
 * Finds the address whose limits a request uses up: that of the connection or, behind a trusted proxy, the last address in X-Forwarded-For
 * that is not a trusted proxy. All IPv6 addresses of one /64 network count as one, because a single user has all of them.
 */
export function createAddressReader(trustedProxies: readonly string[]) {
  const isTrusted = createNetworks(trustedProxies);
  return (connected: string | undefined, forwardedFor: string | string[] | undefined): string => {
    let address = plainAddress(connected);
    // X-Forwarded-For is ignored unless a trusted proxy sent it. Otherwise a client could claim a new address for each request, and avoid
    // all limits.
    const hops = isTrusted(address) ? [forwardedFor ?? []].flat().join(',').split(',') : [];
    while (isTrusted(address) && hops.length) address = plainAddress(hops.pop()) || address;
    if (isIP(address) === 6) return ipv6NetworkOf(address);
    // If the proxy names something that is not an address, such as "unknown", the empty address is used. So all these clients share the
    // limits of one address.
    return isIP(address) ? address : '';
  };
}

/** An IP address or a network that contains it. The limits of a network are `times` as high as those of one address. */
export type Network = { name: string; times: number };
/** When this many parsed addresses are cached, the ones that were not looked up for a while are deleted from the cache. */
const CLEAN_UP_IP_ADDRESS_CACHE_AT_SIZE = 20_000;
let cachedNetworks = new Map<string, readonly Network[]>();
let formerlyCachedNetworks = cachedNetworks;

/**
 * Returns the address and the larger networks that contain it. The networks have limits, too, because one customer often has 256 IPv6
 * networks of size /64, and a rented server has more.
 */
export function networksOf(address: string): readonly Network[] {
  const found = cachedNetworks.get(address);
  if (found) return found;
  const networks = formerlyCachedNetworks.get(address) ?? findNetworks(address);
  if (cachedNetworks.size >= CLEAN_UP_IP_ADDRESS_CACHE_AT_SIZE) {
    formerlyCachedNetworks = cachedNetworks;
    cachedNetworks = new Map();
  }
  cachedNetworks.set(address, networks);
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

/** The largest network around an address. All people in this network share one limit. */
export const surroundingsOf = (address: string): string => networksOf(address).at(-1)!.name;

function ipv6NetworkOf(address: string): string {
  const bytes = bytesOf(address);
  return [0, 2, 4, 6].map((at) => bytes.readUInt16BE(at).toString(16)).join(':');
}
