/**
 * Sends push notifications to people whose app does not confirm the envelopes that were sent to it. Each of these envelopes is watched: if
 * no app confirms it, and none has shown for some seconds that it is running, the person gets a push notification.
 */
import type { Did } from '../../src/foundation/records';
import type { Alerts } from '../alerts';
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import { memoryLimits } from '../memoryLimits';
import type { Delivered, Mailbox, Wake } from './mailbox';

/** An open connection of a person to whom unconfirmed envelopes were sent. */
type Reader = {
  /** When the app last sent a heartbeat. While older envelopes are still being sent to it, an answered ping counts, too. */
  heardAt: number;
  /**
   * When the browser last answered a ping. This does not prove that the app is running, because browsers also answer for a page that is
   * frozen or closing.
   */
  answeredAt: number;
  sendPing(): void;
};
/** Unconfirmed envelopes of which each would cause the same notification, such as all from one sender. */
type SimilarEnvelopes = { about: string; count: number; last: number };
type Watch = { at: number; wake: Wake; same: SimilarEnvelopes };
type Watches = { envelopes: Map<number, Watch>; same: Map<string, SimilarEnvelopes> };

const SEND_PUSH_IF_CONNECTED_APP_SENDS_NO_HEARTBEAT_FOR_MS = 10_000;
/**
 * If a person has disconnected, the gateway waits this long before it sends a push notification. The app may only be reloading its page,
 * and is connected again by then.
 */
const PUSH_DELAY_AFTER_DISCONNECT_MS = 5_000;
/**
 * After a restart of the gateway, it waits this much longer before it sends push notifications, because the apps have to reconnect first.
 */
const EXTRA_PUSH_DELAY_AFTER_GATEWAY_RESTART_MS = 15_000;
/**
 * If an app does not confirm envelopes of the same sender and group, at most this many of them cause a push notification. More pushes would
 * only show the same notification again.
 */
const MAX_UNCONFIRMED_ENVELOPES_THAT_CAUSE_PUSH_PER_SENDER_AND_GROUP = 3;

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
    // Only a few of a sender's unconfirmed envelopes can cause a push notification: the first ones and the latest one, which the
    // recipient's app most likely lacks. So the new envelope takes the place of the former latest one.
    if (others.count === MAX_UNCONFIRMED_ENVELOPES_THAT_CAUSE_PUSH_PER_SENDER_AND_GROUP) end(watched, others.last);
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

  // Some envelopes still needed a push notification when the gateway was stopped. Their recipients' apps may be reconnecting now, so they
  // get some time to confirm these envelopes first.
  for (const { recipient, n, wake } of mailbox.toWake())
    watch(recipient, n, wake, EXTRA_PUSH_DELAY_AFTER_GATEWAY_RESTART_MS);

  chores.every(1_000, () => {
    const woken: Promise<void>[] = [];
    for (const [did, watched] of watches) {
      const readers = readersAt(did);
      // The time limit for confirming an envelope begins again whenever an app shows that it is running. So an app that is still receiving
      // older messages has enough time.
      const heardAt = Math.max(...readers.map((reader) => reader.heardAt));
      const timeoutMs = readers.length
        ? SEND_PUSH_IF_CONNECTED_APP_SENDS_NO_HEARTBEAT_FOR_MS
        : PUSH_DELAY_AFTER_DISCONNECT_MS;
      for (const [n, watch] of watched.envelopes) {
        watch.at = Math.max(watch.at, heardAt);
        const waited = elapsed() - watch.at;
        if (waited >= timeoutMs / 2) for (const { sendPing } of readers) sendPing();
        if (waited < timeoutMs) continue;
        end(watched, n);
        // True if the recipient's browser answers pings, although the app in it has not confirmed the envelope.
        const isConnected = readers.some(({ answeredAt }) => answeredAt > watch.at);
        woken.push(wakeFor(did, n, watch.wake, isConnected));
      }
      if (!watched.envelopes.size) watches.delete(did);
    }
    return woken.length ? Promise.all(woken) : undefined;
  });

  return {
    watch,
    /** Call this when an app has saved these envelopes. They need no push notification then. */
    forget(did: Did, deliveries: readonly Delivered[]) {
      const watched = watches.get(did);
      if (watched) for (const [, n] of deliveries) end(watched, n);
    },
  };
}
