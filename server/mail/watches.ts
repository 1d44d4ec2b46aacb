/** Wakes people for envelopes that none of their apps has confirmed, if no app has shown for some seconds that it is running. */
import type { Did } from '../../src/foundation/records';
import type { Alerts } from '../alerts';
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import { memoryLimits } from '../memoryLimits';
import type { Delivered, Mailbox, Wake } from './mailbox';

/** A connected app. */
type Reader = {
  /** When the app last showed that it is running. */
  heardAt: number;
  /** When the browser last answered a ping. Browsers also do so for a page that is frozen or closing. */
  answeredAt: number;
  sendPing(): void;
};
/** Envelopes that would cause the same notification. */
type SimilarEnvelopes = { about: string; count: number; last: number };
type Watch = { at: number; wake: Wake; same: SimilarEnvelopes };
type Watches = { envelopes: Map<number, Watch>; same: Map<string, SimilarEnvelopes> };

const MAX_APP_SILENCE_MS = 10_000;
/** An app that only reloads its page is connected again within this time. */
const RECONNECT_AFTER_PAGE_RELOAD_MS = 5_000;
/** Apps reconnect within this time after the gateway was restarted. */
const RECONNECT_AFTER_RESTART_MS = 15_000;
/** At most this many envelopes are watched for each sender and group, because further pushes would cause the same notification. */
const MAX_SIMILAR_WATCHED_ENVELOPES = 3;

type Deps = {
  mailbox: Mailbox;
  alerts: Pick<Alerts, 'absent'>;
  chores: Chores;
  clock: Pick<Clock, 'elapsed'>;
  readersAt(did: Did): Reader[];
};

export function createWatches({ mailbox, alerts, chores, clock: { elapsed }, readersAt }: Deps) {
  const watches = new Map<Did, Watches>();

  function end({ envelopes, same }: Watches, n: number) {
    const watch = envelopes.get(n);
    if (!watch) return;
    envelopes.delete(n);
    if (!--watch.same.count) same.delete(watch.same.about);
  }

  function watch(recipient: Did, n: number, wake: Wake, waitMs = 0) {
    let watched = watches.get(recipient);
    if (!watched) {
      watched = { envelopes: new Map(), same: new Map() };
      watches.set(recipient, watched);
    }
    const { envelopes, same } = watched;
    if (envelopes.has(n)) return;
    const { sender, group, call } = wake;
    const about = call ? `call ${sender}` : group ? `${sender} ${group}` : sender;
    const others = same.get(about) ?? { about, count: 0, last: n };
    // The new envelope takes the place of the last watched one, because it is the one that most likely no app has received.
    if (others.count === MAX_SIMILAR_WATCHED_ENVELOPES) end(watched, others.last);
    else if (envelopes.size >= memoryLimits.watchedLetters.most) return;
    envelopes.set(n, { at: elapsed() + waitMs, wake, same: others });
    if (!others.count) same.set(about, others);
    others.count++;
    others.last = n;
  }

  async function wakeFor(recipient: Did, n: number, wake: Wake, isConnected: boolean) {
    const woken = () => mailbox.woken(recipient, n);
    if (await mailbox.claimWake(recipient, n)) await alerts.absent(recipient, n, wake, woken, isConnected);
  }

  // The apps of these people may still be reconnecting.
  for (const { recipient, n, wake } of mailbox.toWake()) watch(recipient, n, wake, RECONNECT_AFTER_RESTART_MS);

  chores.every(1_000, () => {
    const woken: Promise<void>[] = [];
    for (const [did, watched] of watches) {
      const readers = readersAt(did);
      // An app that is still receiving older messages counts as present.
      const heardAt = Math.max(...readers.map((reader) => reader.heardAt));
      const timeoutMs = readers.length ? MAX_APP_SILENCE_MS : RECONNECT_AFTER_PAGE_RELOAD_MS;
      for (const [n, watch] of watched.envelopes) {
        watch.at = Math.max(watch.at, heardAt);
        const waited = elapsed() - watch.at;
        if (waited >= timeoutMs / 2) for (const { sendPing } of readers) sendPing();
        if (waited < timeoutMs) continue;
        end(watched, n);
        // The connection answers pings, but the app behind it confirms nothing.
        const isConnected = readers.some(({ answeredAt }) => answeredAt > watch.at);
        woken.push(wakeFor(did, n, watch.wake, isConnected));
      }
      if (!watched.envelopes.size) watches.delete(did);
    }
    return woken.length ? Promise.all(woken) : undefined;
  });

  return {
    watch,
    /** An app has saved these envelopes, so nobody has to be woken for them. */
    forget(did: Did, deliveries: readonly Delivered[]) {
      const watched = watches.get(did);
      if (watched) for (const [, n] of deliveries) end(watched, n);
    },
  };
}
