/** A gateway in memory, with mailboxes, keys and group logs. Tests can make it forget, lose messages, or have a wrong clock. */
import { createClock, wasDoubted } from '../../../../server/clock';
import type { Chance } from '../../../crypto/core/testing/chance';
import type { Did, GroupId, PrekeyBundle } from '../../../foundation/records';
import type { GatewayAction, GatewayEvent, GroupCommit, InboundDelivery, RelayEnvelope } from '../../../gateway/wire';
import { MESSAGE_ID_SKEW_MS, RECALL_WINDOW_MS } from '../../../protocol/messageEnvelope';

/** How often it commits to its disk. */
const COMMIT_MS = 20;

type Letter = InboundDelivery & { delivery_id: string; at: number };
/** What lies on its disk. */
type Kept = { boxes: Map<Did, Letter[]>; known: Map<string, Letter> };
/** Apps notice that one of these is missing, and ask for it. Signals such as edits are sent only once, so this gateway never loses them. */
const isMessage = ({ envelope }: Letter) => envelope.notify !== false && !envelope.service;

export type Gateway = ReturnType<typeof createGateway>;

export function createGateway() {
  let sleptMs = 0;
  let wrongMs = 0;
  const clock = createClock(() => Date.now() - sleptMs + wrongMs);
  let kept: Kept = { boxes: new Map(), known: new Map() };
  let copy = structuredClone(kept);
  const logs = new Map<GroupId, GroupCommit[]>();
  const bundles = new Map<Did, PrekeyBundle>();
  const connected = new Map<Did, (event: GatewayEvent) => void>();
  const firstTakenAt = new Map<string, number>();
  const timeDiffers = new Set<string>();

  const boxOf = (did: Did) => kept.boxes.get(did) ?? [];
  const keep = (did: Did, isKept: (letter: Letter) => boolean) => void kept.boxes.set(did, boxOf(did).filter(isKept));
  function bring(did: Did, { at: _, ...data }: Letter) {
    const isFromFuture = !data.is_doubted && data.relayed_at > clock.now() + MESSAGE_ID_SKEW_MS;
    if (isFromFuture) timeDiffers.add(String(data.envelope.id));
    connected.get(did)?.({ event: 'INCOMING_MESSAGE', data });
  }

  /** Answers when it was taken, which may have been before. */
  function take(did: Did, envelope: RelayEnvelope): number {
    const name = `${did} ${envelope.id}`;
    const former = kept.known.get(name);
    if (former) return former.relayed_at;
    const relayed_at = clock.mailTime();
    const doubt = wasDoubted(relayed_at) && { is_doubted: true as const };
    const letter = { envelope, relayed_at, ...doubt, delivery_id: name, at: Date.now() };
    const first = firstTakenAt.get(name) ?? relayed_at;
    firstTakenAt.set(name, first);
    if (relayed_at - first > RECALL_WINDOW_MS) timeDiffers.add(String(envelope.id));
    kept.known.set(name, letter);
    kept.boxes.set(did, [...boxOf(did), letter]);
    bring(did, letter);
    return letter.relayed_at;
  }

  function commit(sender_did: Did, { group_id, payload_hex }: { group_id: GroupId; payload_hex: string }) {
    const log = logs.get(group_id) ?? [];
    const next = { group_id, seq: log.length + 1, term: 1, sender_did, payload_hex, taken_at: clock.now() };
    logs.set(group_id, [...log, next]);
    for (const tell of connected.values()) tell({ event: 'GROUP_COMMIT', data: next });
  }

  return {
    bundleOf: (did: Did) => bundles.get(did),
    /**
     * Whether sender and readers go by different times of this envelope, and cannot know it. Either it forgot that it had taken the envelope, and
     * took it once more minutes later, since its answer had been lost. Or its clock was far ahead then, and was set right before it delivered
     * the envelope.
     */
    doesTimeDiffer: (envelopeId: string) => timeDiffers.has(envelopeId),

    /** One connection: `tell` brings events to the app, and the answer takes its frames. */
    connect(tell: (event: GatewayEvent) => void) {
      let me: Did = '';
      /** Messages since the last heartbeat. */
      let taken: [id: string, at: number][] = [];
      function takeAll(recipients: readonly Did[], envelope: RelayEnvelope) {
        const at = Math.min(...recipients.map((did) => take(did, envelope)));
        if ((envelope.notify !== false || envelope.service) && !wasDoubted(at)) taken.push([String(envelope.id), at]);
      }
      tell({ event: 'AUTH_CHALLENGE', challenge: '', gateway_did: '', ...clock.tell() });
      return (frame: GatewayAction) => {
        if (frame.action === 'Auth') {
          me = frame.data.did;
          connected.set(me, tell);
          tell({ event: 'AUTH_OK' });
          for (const letter of boxOf(me)) bring(me, letter);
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

    /** It restarts, and no longer recognises envelopes that it had delivered but not committed. */
    kill() {
      const waiting = new Set([...kept.boxes.values()].flat());
      const isKept = (letter: Letter) => waiting.has(letter) || Date.now() - letter.at > COMMIT_MS;
      kept.known = new Map([...kept.known].filter(([, letter]) => isKept(letter)));
    },
    /** It recognises no envelope that is sent again, as after a day. */
    forget: () => kept.known.clear(),
    /**
     * Loses some of the messages in a mailbox, and its copy of them. If one came back after its reader had heard of an edit and had found
     * nothing to edit, it would say what it first said. Its writer's app sends it with its new words.
     */
    lose(did: Did, chance: Chance) {
      const isLost = (letter: Letter) => isMessage(letter) && chance.below(3) === 0;
      const lost = new Set(boxOf(did).flatMap((letter) => (isLost(letter) ? letter.delivery_id : [])));
      for (const { boxes } of [kept, copy])
        boxes.set(
          did,
          (boxes.get(did) ?? []).filter(({ delivery_id }) => !lost.has(delivery_id)),
        );
    },
    backUp() {
      copy = structuredClone(kept);
    },
    /** Goes back to the last copy: later messages are lost, and what was delivered since then is delivered again. */
    restore() {
      const { boxes } = kept;
      kept = structuredClone(copy);
      for (const [did, box] of boxes) {
        const there = new Set(boxOf(did).map(({ delivery_id }) => delivery_id));
        const signals = box.filter((letter) => !isMessage(letter) && !there.has(letter.delivery_id));
        kept.boxes.set(did, [...boxOf(did), ...signals]);
      }
    },
    setClock(ms: number) {
      wrongMs = ms;
    },
    /** The devices slept for so long, while its clock went on. */
    passed(ms: number) {
      sleptMs += ms;
      clock.pass(ms);
    },
  };
}
