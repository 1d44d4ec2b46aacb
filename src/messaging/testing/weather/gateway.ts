/** A gateway in memory, with mailboxes, keys and group logs. Tests can make it forget, lose messages, or have a wrong clock. */
import { createClock, wasDoubted } from '../../../../server/clock';
import type { Chance } from '../../../crypto/core/testing/chance';
import type { Did, GroupId, PrekeyBundle } from '../../../foundation/records';
import type { GatewayAction, GatewayEvent, GroupCommit, InboundDelivery, RelayEnvelope } from '../../../gateway/wire';
import { MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS, RECALL_WINDOW_MS } from '../../../protocol/messageEnvelope';

const SIMULATED_GATEWAY_DISK_WRITE_DELAY_MS = 20;

/** `writersTime`: the time that the writer's app used when the gateway accepted the envelope. */
type StoredDelivery = InboundDelivery & { delivery_id: string; at: number; writersTime: number };
/** What the simulated gateway has stored on its disk. */
type DiskContents = { boxes: Map<Did, StoredDelivery[]>; known: Map<string, StoredDelivery> };
/**
 * Whether an envelope contains a message and not a signal. This gateway loses only messages, because apps notice missing ones and ask for
 * them, but send a signal, such as an edit, only once.
 */
const isMessage = ({ envelope }: StoredDelivery) => envelope.notify !== false && !envelope.service;

export type Gateway = ReturnType<typeof createGateway>;

export function createGateway() {
  let sleptMs = 0;
  let wrongMs = 0;
  const clock = createClock(() => Date.now() - sleptMs + wrongMs);
  let kept: DiskContents = { boxes: new Map(), known: new Map() };
  let copy = structuredClone(kept);
  const logs = new Map<GroupId, GroupCommit[]>();
  const bundles = new Map<Did, PrekeyBundle>();
  const connected = new Map<Did, { tell(event: GatewayEvent): void; appTime(): number }>();
  const firstTakenAt = new Map<string, number>();
  const timeDiffers = new Set<string>();
  /**
   * Whether the gateway's clock has been wrong for so many hours that the gateway trusted it. If it never was, all apps must know the right
   * time.
   */
  let hasTrustedWrongTime = false;

  const boxOf = (did: Did) => kept.boxes.get(did) ?? [];
  const keep = (did: Did, isKept: (delivery: StoredDelivery) => boolean) =>
    void kept.boxes.set(did, boxOf(did).filter(isKept));
  function bring(did: Did, { at: _, writersTime, ...data }: StoredDelivery) {
    const reader = connected.get(did);
    if (!reader) return;
    const time = data.is_doubted ? writersTime : data.relayed_at;
    const isFromFuture = time > reader.appTime() + MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS;
    if (isFromFuture && hasTrustedWrongTime) timeDiffers.add(String(data.envelope.id));
    reader.tell({ event: 'INCOMING_MESSAGE', data });
  }

  /**
   * Stores an envelope in a mailbox of this simulated gateway. Returns the time at which the gateway accepted it. For a duplicate, this is
   * when the first copy was accepted.
   */
  function take(did: Did, envelope: RelayEnvelope, writersTime: number): number {
    const name = `${did} ${envelope.id}`;
    const former = kept.known.get(name);
    if (former) return former.relayed_at;
    const relayed_at = clock.mailTime();
    const doubt = wasDoubted(relayed_at) && { is_doubted: true as const };
    const delivery = { envelope, relayed_at, ...doubt, delivery_id: name, at: Date.now(), writersTime };
    const first = firstTakenAt.get(name) ?? relayed_at;
    firstTakenAt.set(name, first);
    if (relayed_at - first > RECALL_WINDOW_MS) timeDiffers.add(String(envelope.id));
    kept.known.set(name, delivery);
    kept.boxes.set(did, [...boxOf(did), delivery]);
    bring(did, delivery);
    return delivery.relayed_at;
  }

  function commit(sender_did: Did, { group_id, payload_hex }: { group_id: GroupId; payload_hex: string }) {
    const log = logs.get(group_id) ?? [];
    const next = { group_id, seq: log.length + 1, term: 1, sender_did, payload_hex, taken_at: clock.now() };
    logs.set(group_id, [...log, next]);
    for (const { tell } of connected.values()) tell({ event: 'GROUP_COMMIT', data: next });
  }

  return {
    bundleOf: (did: Did) => bundles.get(did),
    /**
     * Whether the sender and the readers know different times of an envelope, and cannot notice it. Either the gateway forgot that it had
     * accepted the envelope, and accepted it again minutes later. Or the gateway had trusted a clock that was far ahead, and the writer's
     * app still uses this time, but the reader's app does not: it was offline then, or has heard the corrected time first. For the reader,
     * the message comes from the future, so it stands at the time of its arrival.
     */
    doesTimeDiffer: (envelopeId: string) => timeDiffers.has(envelopeId),

    /**
     * Opens a connection. `tell` brings events to the app, and the returned function takes the app's frames. `appTime` returns the time that
     * the app uses.
     */
    connect(tell: (event: GatewayEvent) => void, appTime: () => number = Date.now) {
      let me: Did = '';
      /** What this person has sent and the gateway has accepted since the last heartbeat. */
      let taken: [id: string, at: number][] = [];
      function takeAll(recipients: readonly Did[], envelope: RelayEnvelope) {
        const at = Math.min(...recipients.map((did) => take(did, envelope, appTime())));
        if ((envelope.notify !== false || envelope.service) && !wasDoubted(at)) taken.push([String(envelope.id), at]);
      }
      tell({ event: 'AUTH_CHALLENGE', challenge: '', gateway_did: '', ...clock.tell() });
      return (frame: GatewayAction) => {
        if (frame.action === 'Auth') {
          me = frame.data.did;
          connected.set(me, { tell, appTime });
          tell({ event: 'AUTH_OK' });
          for (const delivery of boxOf(me)) bring(me, delivery);
        } else if (frame.action === 'Heartbeat') {
          const { client_timestamp, saved } = frame.data;
          keep(me, ({ delivery_id }) => !saved.includes(delivery_id));
          tell({ event: 'HEARTBEAT_PONG', client_timestamp, taken, ...clock.tell() });
          taken = [];
        } else if (frame.action === 'Relay') {
          takeAll([String(frame.data.envelope.recipient_did)], frame.data.envelope);
        } else if (frame.action === 'RelayFanout') takeAll(frame.data.recipients, frame.data.envelope);
        else if (frame.action === 'PublishBundle') {
          bundles.set(me, frame.data.bundle);
          tell({ event: 'BUNDLE_STORED', did: me });
        } else if (frame.action === 'GroupCommit') commit(me, frame.data);
        else if (frame.action === 'GroupSync') {
          const { group_id, after_seq } = frame.data;
          const log = logs.get(group_id) ?? [];
          tell({ event: 'GROUP_SYNC', group_id, latest_seq: log.length, commits: log.slice(after_seq) });
        }
      };
    },

    /**
     * Restarts the gateway. If it had delivered an envelope but not yet written this to its disk, it no longer recognises a duplicate of
     * the envelope.
     */
    kill() {
      const waiting = new Set([...kept.boxes.values()].flat());
      const isKept = (delivery: StoredDelivery) =>
        waiting.has(delivery) || Date.now() - delivery.at > SIMULATED_GATEWAY_DISK_WRITE_DELAY_MS;
      kept.known = new Map([...kept.known].filter(([, delivery]) => isKept(delivery)));
    },
    /** Makes the gateway forget which envelopes it has accepted, as it does after a day. It no longer recognises duplicates then. */
    forget: () => kept.known.clear(),
    /**
     * Loses some messages of a mailbox, also from the gateway's backup. Otherwise the gateway could later restore a lost message with its
     * old text, although the reader's app has ignored an edit of it, because the message was missing. The writer's app sends the lost
     * message again with its edited text.
     */
    lose(did: Did, chance: Chance) {
      const isLost = (delivery: StoredDelivery) => isMessage(delivery) && chance.below(3) === 0;
      const lost = new Set(boxOf(did).flatMap((delivery) => (isLost(delivery) ? delivery.delivery_id : [])));
      for (const { boxes } of [kept, copy])
        boxes.set(
          did,
          (boxes.get(did) ?? []).filter(({ delivery_id }) => !lost.has(delivery_id)),
        );
    },
    backUp() {
      copy = structuredClone(kept);
    },
    /** The gateway goes back to its last backup: it loses later messages, and delivers again what was delivered since then. */
    restore() {
      const { boxes } = kept;
      kept = structuredClone(copy);
      for (const [did, box] of boxes) {
        const there = new Set(boxOf(did).map(({ delivery_id }) => delivery_id));
        const signals = box.filter((delivery) => !isMessage(delivery) && !there.has(delivery.delivery_id));
        kept.boxes.set(did, [...boxOf(did), ...signals]);
      }
    },
    setClock(ms: number) {
      wrongMs = ms;
    },
    /** Simulates that all devices slept for this time, while the gateway's clock went on. */
    passed(ms: number) {
      sleptMs += ms;
      clock.pass(ms);
      if (wrongMs && !clock.tell().isDoubted) hasTrustedWrongTime = true;
    },
  };
}
