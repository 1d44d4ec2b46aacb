/** Checks whether an IP address is in a list of addresses and networks. */
import { BlockList, isIP } from 'node:net';

const familyOf = (address: string) => (isIP(address) === 6 ? 'ipv6' : 'ipv4');

export function createNetworks(entries: readonly string[]): (address: string) => boolean {
  // IPv4 and IPv6 addresses have separate lists. In a common list, the IPv6 network "::ffff:0:0/96" would contain all IPv4 addresses.
  const lists = { ipv4: new BlockList(), ipv6: new BlockList() };
  for (const entry of entries) {
    const [address = '', prefix] = entry.split('/');
    if (!isIP(address)) throw new Error(`Not an address or network: ${entry}`);
    const family = familyOf(address);
    if (prefix) lists[family].addSubnet(address, Number(prefix), family);
    else lists[family].addAddress(address, family);
  }
  return (address) => isIP(address) !== 0 && lists[familyOf(address)].check(address, familyOf(address));
}

export function isNetwork(entry: string): boolean {
  try {
    createNetworks([entry]);
    return true;
  } catch {
    return false;
  }
}

/**
 * Whether an IP address belongs to this machine or its local network, or may lead there. Also true for reserved and multicast addresses.
 */
export const isPrivateAddress = createNetworks([
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '224.0.0.0/3',
  '::/96',
  '::ffff:0:0/96',
  '64:ff9b::/96',
  '2002::/16',
  'fc00::/7',
  'fe80::/10',
  'ff00::/8',
]);
