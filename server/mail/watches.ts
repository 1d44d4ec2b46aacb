/** Wakes people for letters that no client of theirs has taken, if none has shown for some seconds that it runs. */
import type { Did } from '../../src/foundation/records';
import type { Alerts } from '../alerts';
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import { memoryLimits } from '../memoryLimits';
import type { Delivered, Mailbox, Wake } from './mailbox';

/** A client that is connected. */
type Reader = {
  /** When it last showed that it runs. */
  heardAt: number;
  /** When its line last answered. The browser does so for a page that is frozen or just closing, too. */
  answeredAt: number;
  askForProof(): void;
};
/** Letters that say the same to a phone. */
type Same = { about: string; count: number; last: number };
type Watch = { at: number; wake: Wake; same: Same };
type Watches = { letters: Map<number, Watch>; same: Map<string, Same> };

const ANSWER_MS = 10_000;
/** A client that only reloads its page is connected again by then. */
const GONE_MS = 5_000;
/** Clients reconnect within this time after the gateway was restarted. */
const RETURN_MS = 15_000;
/** From one sender: the others would say the same to their phone. */
const MOST_OF_SAME = 3;

type Deps = {
  mailbox: Mailbox;
  alerts: Pick<Alerts, 'absent'>;
  chores: Chores;
  clock: Pick<Clock, 'elapsed'>;
  readersAt(did: Did): Reader[];
};

export function createWatches({ mailbox, alerts, chores, clock: { elapsed }, readersAt }: Deps) {
  const watches = new Map<Did, Watches>();

  function end({ letters, same }: Watches, n: number) {
    const watch = letters.get(n);
    if (!watch) return;
    letters.delete(n);
    if (!--watch.same.count) same.delete(watch.same.about);
  }

  function watch(recipient: Did, n: number, wake: Wake, waitMs = 0) {
    let watched = watches.get(recipient);
    if (!watched) {
      watched = { letters: new Map(), same: new Map() };
      watches.set(recipient, watched);
    }
    const { letters, same } = watched;
    if (letters.has(n)) return;
    const { sender, group, call } = wake;
    const about = call ? `call ${sender}` : group ? `${sender} ${group}` : sender;
    const others = same.get(about) ?? { about, count: 0, last: n };
    // The last one stays: it is the one that nobody may have taken.
    if (others.count === MOST_OF_SAME) end(watched, others.last);
    else if (letters.size >= memoryLimits.watchedLetters.most) return;
    letters.set(n, { at: elapsed() + waitMs, wake, same: others });
    if (!others.count) same.set(about, others);
    others.count++;
    others.last = n;
  }

  async function wakeFor(recipient: Did, n: number, wake: Wake, isConnected: boolean) {
    const woken = () => mailbox.woken(recipient, n);
    if (await mailbox.claimWake(recipient, n)) await alerts.absent(recipient, n, wake, woken, isConnected);
  }

  // Their apps may still be on their way back.
  for (const { recipient, n, wake } of mailbox.toWake()) watch(recipient, n, wake, RETURN_MS);

  chores.every(1_000, () => {
    const woken: Promise<void>[] = [];
    for (const [did, watched] of watches) {
      const readers = readersAt(did);
      // A client that still reads older mail counts as present.
      const heardAt = Math.max(...readers.map((reader) => reader.heardAt));
      const patience = readers.length ? ANSWER_MS : GONE_MS;
      for (const [n, watch] of watched.letters) {
        watch.at = Math.max(watch.at, heardAt);
        const waited = elapsed() - watch.at;
        if (waited >= patience / 2) for (const { askForProof } of readers) askForProof();
        if (waited < patience) continue;
        end(watched, n);
        // The line works, but nobody behind it takes anything.
        const isConnected = readers.some(({ answeredAt }) => answeredAt > watch.at);
        woken.push(wakeFor(did, n, watch.wake, isConnected));
      }
      if (!watched.letters.size) watches.delete(did);
    }
    return woken.length ? Promise.all(woken) : undefined;
  });

  return {
    watch,
    /** A client has saved these letters, so nobody has to be woken for them. */
    forget(did: Did, deliveries: readonly Delivered[]) {
      const watched = watches.get(did);
      if (watched) for (const [, n] of deliveries) end(watched, n);
    },
  };
}
