/** The crypto worker of one tab, with what the platform offers. */
import { createStores, sharedIdb } from '../device/idb';
import { createKv } from '../device/kv';
import { randomBytes, randomIntBelow } from '../foundation/bytes';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { systemClock } from './clock';
import { createCryptoWorker } from './cryptoWorker';

const scope = self as unknown as Pick<Worker, 'postMessage' | 'onmessage'> & { name: string };

const worker = createCryptoWorker({
  // The page names its worker, so that both know each other's messages to other tabs.
  tabId: scope.name || crypto.randomUUID(),
  // Strict: what is sent must not be encrypted again with the same key after a power cut.
  kv: createKv(sharedIdb('halvex-crypto-v2', 1, createStores('kv')), 'strict'),
  subtle: crypto.subtle,
  locks: navigator.locks ?? null,
  openChannel: (name) => (typeof BroadcastChannel === 'undefined' ? null : new BroadcastChannel(name)),
  clock: systemClock,
  fetch: fetchWithTimeout,
  randomBytes,
  randomIntBelow,
  post: (message) => scope.postMessage(message),
});

scope.onmessage = ({ data }) => void worker.receive(data);
scope.postMessage({ type: 'READY' });
