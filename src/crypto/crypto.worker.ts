/** Starts the crypto worker of a tab and gives it the browser's database, locks, channels and network. */
import { createStores, sharedIdb } from '../device/idb';
import { createKv } from '../device/kv';
import { randomBytes, randomIntBelow } from '../foundation/bytes';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { systemClock } from './clock';
import { createCryptoWorker } from './cryptoWorker';

const scope = self as unknown as Pick<Worker, 'postMessage' | 'onmessage'> & { name: string };

const worker = createCryptoWorker({
  // The page gives the worker the id of their tab as its name. Both use this id in messages to other tabs.
  tabId: scope.name || crypto.randomUUID(),
  // 'strict' writes to the disk immediately. Otherwise a power cut could restore an older state, and the device would
  // encrypt two messages with the same key.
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
