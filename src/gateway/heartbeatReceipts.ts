/**
 * What is known to have arrived at the gateway. It answers a heartbeat once it has stored or delivered every frame that came
 * before it on the same socket, so the answer is the receipt for them. The heartbeat also names the deliveries that this
 * device has stored.
 */
import { envelopeIdOf, type Mail, type MailRequest } from './connectionRequest';
import type { Pong } from './GatewayEventParser';
import type { GatewayPorts } from './gatewayPorts';

/** One heartbeat serves everything written within this time. */
const SHARED_MS = 100;

/** Whether the gateway says when it took it. */
const isNamed = (request: MailRequest) =>
  'envelope' in request && (request.envelope.notify !== false || request.envelope.service === true);

export function createHeartbeatReceipts({ now, setTimer }: Pick<GatewayPorts, 'now' | 'setTimer'>, beat: () => void) {
  /** In the order written, each with the last heartbeat before it. */
  let unconfirmed: { mail: Mail; after: number }[] = [];
  /** Envelopes that their sender has taken back since. */
  let withdrawn: readonly string[] = [];
  /** Stored deliveries, each with the heartbeat that named it, or null. */
  const saved = new Map<string, number | null>();
  let lastStamp = 0;
  let askedAt = 0;
  let asking = false;

  function ask() {
    if (asking) return;
    asking = true;
    const run = () => {
      asking = false;
      beat();
    };
    const waitMs = Math.min(askedAt + SHARED_MS - now(), SHARED_MS);
    // Without a wait no timer either: in a hidden page it would take a second.
    if (waitMs > 0) setTimer(run, waitMs);
    else queueMicrotask(run);
  }

  return {
    /** The data of the next heartbeat. No two carry the same time, so that an answer tells what came before it. */
    nextHeartbeat() {
      askedAt = now();
      lastStamp = Math.max(askedAt, lastStamp + 1);
      const names = [...saved].filter(([, stamp]) => stamp === null).map(([id]) => id);
      for (const id of names) saved.set(id, lastStamp);
      return { client_timestamp: lastStamp, saved: names };
    },

    wrote(mail: Mail) {
      unconfirmed.push({ mail, after: lastStamp });
      ask();
    },

    confirmSaved(deliveryIds: readonly string[]) {
      for (const id of deliveryIds) saved.set(id, null);
      if (deliveryIds.length) ask();
    },

    pong({ clientTimestamp: stamp, gatewayTime, refused, taken }: Pong) {
      const arrived = unconfirmed.filter(({ after }) => after < stamp);
      unconfirmed = unconfirmed.slice(arrived.length);
      for (const [id, named] of saved) if (named !== null && named <= stamp) saved.delete(id);
      const answeredAt = (gatewayTime?.isDoubted || gatewayTime?.ts) ?? true;
      for (const { mail } of arrived) {
        const id = envelopeIdOf(mail.request);
        // What the gateway does not name among these it took while it doubted its clock, which may be hours ago.
        const takenAt = taken.get(id) ?? (isNamed(mail.request) || answeredAt);
        mail.settle?.(!refused.includes(id) && takenAt);
      }
    },

    /** The socket is gone: nothing that it carried counts as named any more. */
    socketLost() {
      for (const id of saved.keys()) saved.set(id, null);
    },

    takeSaved(): string[] {
      const ids = [...saved.keys()];
      saved.clear();
      return ids;
    },

    /** What has been written may arrive; it is not written again. */
    withdraw(envelopeIds: readonly string[]) {
      const written = unconfirmed.map(({ mail }) => envelopeIdOf(mail.request));
      withdrawn = [...withdrawn, ...envelopeIds].filter((id) => written.includes(id));
    },

    takeUnconfirmed(): Mail[] {
      const [mail, gone] = [unconfirmed.map((entry) => entry.mail), withdrawn];
      unconfirmed = [];
      withdrawn = [];
      return mail.filter(({ request, settle }) => {
        const isWanted = !gone.includes(envelopeIdOf(request));
        if (!isWanted) settle?.(false);
        return isWanted;
      });
    },
  };
}
