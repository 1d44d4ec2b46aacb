/** Looks up the IP addresses of servers that users have named, such as those of push services. */
import { Resolver } from 'node:dns/promises';
import type { LookupFunction } from 'node:net';
import { isPrivateAddress } from './networks';

/**
 * Looks up the IP address of a server by its name, and refuses addresses of this machine and its local network. Otherwise users could make
 * the gateway send requests there. The system's own lookup is not used, because it may take half a minute if a name server does not answer.
 * Meanwhile it blocks one of only four threads, which Node also needs for files.
 */
export function createPublicLookup(servers?: readonly string[]): LookupFunction {
  const resolver = new Resolver({ timeout: 2_000, tries: 2 });
  if (servers) resolver.setServers(servers);

  async function find(host: string) {
    const [v4, v6] = await Promise.allSettled([resolver.resolve4(host), resolver.resolve6(host)]);
    if (v4.status === 'rejected' && v6.status === 'rejected') throw v4.reason;
    const found = [
      ...(v4.status === 'fulfilled' ? v4.value : []).map((address) => ({ address, family: 4 })),
      ...(v6.status === 'fulfilled' ? v6.value : []).map((address) => ({ address, family: 6 })),
    ];
    if (!found.length || found.some(({ address }) => isPrivateAddress(address)))
      throw new Error('not a public address');
    return found;
  }

  return (host, options, callback) =>
    void find(host).then(
      (found) => (options.all ? callback(null, found) : callback(null, found[0]!.address, found[0]!.family)),
      (error) => callback(error, '', 4),
    );
}
