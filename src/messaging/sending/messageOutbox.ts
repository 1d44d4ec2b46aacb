/**
 * The way of every text to the gateway. It is stored before it is sent and removed once the gateway has it, so that neither a
 * reload nor a dead connection loses it; what may have been lost is sent again in the same envelope, and receivers drop repeats.
 * Texts for one conversation leave in the order in which they were written.
 */

import type { Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import { isChannelDid, sameDid } from '../../foundation/did';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Rooms } from '../../foundation/features';
import { createQueues } from '../../foundation/queues';
import { readFilledText } from '../../foundation/readers';
import type { ChatMessage, Did, GroupId, MessageId, MessageStatus } from '../../foundation/records';
import type { Accepted } from '../../gateway/connectionRequest';
import type { Gap } from '../../protocol/controls/messageControls';
import {
  decodeEnvelope,
  encodeRichMessage,
  envelopeExpiry,
  MESSAGE_ID_SKEW_MS,
  withFormer,
} from '../../protocol/messageEnvelope';
import { findContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { applyControl, findTarget, type SignalTarget } from '../controlKinds';
import { failLostSends, messagesOf, setOutgoingStatus } from '../conversations';
import { formerOfLeaving } from '../formerTexts';
import { MEDIA_OUTBOX_KEY, type MediaOutbox } from '../media/mediaOutbox';
import { MOST_AHEAD_MS } from '../messageClock';
import { sharedIdOf } from '../messageReducers';
import { withOverdue } from '../overdue';
import { selectWaiting } from '../selectWaiting';
import { isConnected, type Session } from '../session';
import { emptyWaitingQuotes, type IsGone } from '../stored/lastingQuotes';
import type { StateSaver } from '../stored/stateSaver';
import { refusalText } from '../wording/refusal';
import { createLateChanges } from './lateChanges';
import { mayPost } from './mayPost';
import { createPersistentQueue, type Jobs, type NewJob, type QueueDeps } from './persistentQueue';
import { createPortions, PORTION } from './portions';
import { createRenumbering, type MessageOutboxEntry } from './renumbering';
import { createResending } from './resending';
import { withWaiting } from './waitingRows';
import { isForGood, isOutdone, reactedTo, readWaiting, signalOf } from './waitingSignals';

export const MESSAGE_OUTBOX_KEY = 'halvex_msg_outbox_v1';
/** Where texts wait that leave at a chosen time. */
export const SCHEDULED_MESSAGES_KEY = 'halvex_scheduled_messages_v1';
export const MESSAGE_OUTBOX_MAX_ATTEMPTS = 5;

/** The wait after so many attempts. */
export const outboxBackoffMs = (attempts: number): number =>
  Math.min(attempts > MESSAGE_OUTBOX_MAX_ATTEMPTS ? 600_000 : 30_000, 1_000 * 1.8 ** Math.max(0, attempts - 1));

export type OutboxFlushResult = { sent: number; failed: number };
/** "sent": the gateway has it. "parked": it goes out later, by itself. */
export type Delivery = { outcome: 'sent' | 'parked' | 'failed'; error?: unknown };

/** A text on its way to the gateway, in this envelope if it goes to a person. */
type HandedOver = { envelopeId?: string; filedBefore?: number; accepted: Promise<Accepted> };

/** The gateway recognises by this what comes once more. */
const sealedIdOf = ({ encryptedEnvelope, fanout }: MessageOutboxEntry) =>
  encryptedEnvelope?.id ?? readFilledText(fanout?.id);

/** While it was being encrypted it was not edited, no other tab did the same, and its reader began no new session. */
const isSame = (stored: MessageOutboxEntry, entry: MessageOutboxEntry) =>
  stored.text === entry.text && stored.sessions === entry.sessions && sealedIdOf(stored) === sealedIdOf(entry);

/** Of a text that is handed over by the tab in which it was written. */
type Turn = { begins: Promise<void>; end(): void };

/** Stores a text that has yet to leave. */
type Keep = (job: NewJob<MessageOutboxEntry>) => Promise<MessageOutboxEntry | null>;

type Deps = QueueDeps & {
  store: Store;
  clock: Pick<SharedClock, 'whenKnown'>;
  nextMessageId(): MessageId;
  services: SignalTarget['services'] & {
    session: { crypto: Pick<Session['crypto'], 'encrypt'>; gateway: OutboxGateway } | null;
    features: Pick<Rooms, 'outbound'>;
    stateSaver: Pick<StateSaver, 'save' | 'saveOrFail' | 'storeFirst' | 'reread' | 'moveMessages' | 'onSaved'>;
    toast(text: string): void;
    /** Whoever takes a message back need not know whether its file is still on the way. */
    mediaOutbox: Pick<MediaOutbox, 'getAll' | 'takeBack' | 'emptyQuotes' | 'dropConversation' | 'clear'>;
  };
};
type OutboxGateway = Pick<Session['gateway'], 'isReady' | 'deliverEnvelope' | 'deliverFanout' | 'withdraw'>;

export function createMessageOutbox({ store, services, clock, nextMessageId, ...queueDeps }: Deps) {
  const { now } = queueDeps;
  const numbering = createRenumbering({ store, services, now, nextMessageId });
  const queue = createPersistentQueue(MESSAGE_OUTBOX_KEY, queueDeps, (job: NewJob<MessageOutboxEntry>, entries) => {
    if (!job.former || signalOf(job)?.kind !== 'recall') return numbering.besideOthers(job, entries);
    // In one step with what unsends it: it would be there for good if the page ended in between.
    const { [job.former.id]: unsent } = entries;
    delete entries[job.former.id];
    const unanswered = unsent?.handedOver && sealedIdOf(unsent);
    // What nobody has is never unsent too late.
    const isUnseen = unsent !== undefined && !unanswered;
    return numbering.besideOthers({ ...job, ...(isUnseen ? { former: undefined } : { unanswered }) }, entries);
  });
  const scheduled = createPersistentQueue(SCHEDULED_MESSAGES_KEY, queueDeps);
  const resending = createResending({ store, services, now, update: queue.update });
  const portions = createPortions({ store, now });
  const lateChanges = createLateChanges({ store, services, now, update: queue.update });
  const inTurnOf = createQueues();
  /** On their way from this tab right now. */
  const inFlight = new Set<MessageId>();
  /** The gateway has them, in these envelopes, and the device has no room for the rows that say so. */
  const unnoted = new Map<MessageId, string | undefined>();
  /** Written in this tab, and numbered, but perhaps not in the queue yet. */
  const storing = new Map<MessageId, Promise<unknown>>();
  /** The reactions that were chosen last in this tab. None that waited takes their place, though they may not be in the queue yet. */
  const chosen = new Map<string | null, MessageId>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isReady = () => isConnected(store.get(), services.session);
  /** No gateway has taken anything minutes from now: the text would stand below all others for good. */
  const timeOf = ({ createdAt }: MessageOutboxEntry, accepted: Exclude<Accepted, false>) =>
    // While the gateway doubts its clock it names no time, and readers take every change as made in time.
    accepted === true ? createdAt : Math.min(accepted, now() + MESSAGE_ID_SKEW_MS);
  const dueAt = ({ lastAttemptAt, attempts }: MessageOutboxEntry) =>
    // An attempt that is still to come was made before the clock was set back.
    lastAttemptAt === undefined || lastAttemptAt > now() ? 0 : lastAttemptAt + outboxBackoffMs(attempts);
  /** The gateway gets them one after the other, however long the line was dead: its readers count from then on. */
  const isBehindText = ({ former }: MessageOutboxEntry) => former !== undefined && inFlight.has(former.id);
  /** For a new session of its reader it leaves once more. */
  const isUnnoted = ({ id, encryptedEnvelope }: MessageOutboxEntry) =>
    unnoted.has(id) && unnoted.get(id) === encryptedEnvelope?.id;
  const getWaiting = async () => (await queue.getAll()).filter((entry) => !isUnnoted(entry));
  const look = () => readWaiting(getWaiting, { store, services });
  const canBeSent = (entry: MessageOutboxEntry) => !entry.isGroup || services.features.outbound.groups !== undefined;

  function report({ conversationId, id, notify }: NewJob<MessageOutboxEntry>, status: MessageStatus) {
    if (notify !== false) store.set('conversations', (all) => setOutgoingStatus(all, conversationId, id, status));
  }

  /** A text, with the one that left before it. */
  function naming({
    conversationId: did,
    text,
    notify,
  }: Pick<MessageOutboxEntry, 'conversationId' | 'text' | 'notify'>): string {
    const id = notify === false ? undefined : decodeEnvelope(text).id;
    return id === undefined ? text : withFormer(text, formerOfLeaving(did, id));
  }

  /** Fails where the user has been muted while the text waited. */
  function mustMayPost({ conversationId: did, notify }: MessageOutboxEntry) {
    const { contacts, groups, myIdentity: me } = store.get();
    const thread = findContact(contacts, did);
    const refusal = notify !== false && thread && me && mayPost(thread, groups, me.did, now());
    if (refusal) throw new Error(refusalText(refusal, now()));
  }

  /** Nobody is to get these any more, unless the gateway has them. A connection that broke would otherwise hand them to the next one. */
  function withdraw(entries: readonly (MessageOutboxEntry | undefined)[]) {
    const ids = entries.flatMap((entry) => (entry && sealedIdOf(entry)) ?? []);
    if (ids.length) services.session?.gateway.withdraw(ids);
  }

  /** Encrypts, and answers what hands the result to the gateway. */
  async function seal(entry: MessageOutboxEntry) {
    const { session, features } = services;
    const { groups } = features.outbound;
    if (!session) throw new Error('Not connected');
    const { crypto, gateway } = session;
    const { conversationId: did, text, inPlaceOf } = entry;
    const notify = entry.notify !== false;
    const service = isForGood(entry) && { service: true as const };
    if (entry.isGroup) {
      if (!groups) throw new Error('Groups are not available');
      mustMayPost(entry);
      const mentionedDids = decodeEnvelope(text).mentions;
      const options = { notify, ...service, mentionedDids, former: entry.fanout, id: inPlaceOf?.envelopeId };
      const { recipients, fanout } = await groups.buildGroupFanout(did, naming(entry), options);
      // The log was read meanwhile, and may say otherwise.
      mustMayPost(entry);
      return { fanout, deliver: () => gateway.deliverFanout(recipients, fanout) };
    }
    // The page ended before it was noted as sent.
    if (isChannelDid(did)) return { deliver: async () => true };
    if (!service && isBlocked(store.get().blockedPeers, did)) throw new ErrorForUser('sendErr.blocked');
    const envelope = entry.encryptedEnvelope ?? {
      ...(await crypto.encrypt(did, naming(entry), undefined, inPlaceOf?.envelopeId)),
      notify,
      ...service,
    };
    return { envelope, deliver: () => gateway.deliverEnvelope(envelope) };
  }

  /**
   * Hands one text to the gateway. The answer holds the promise of its acceptance, so that the next one need not wait for that.
   * Nothing when the text was taken back meanwhile.
   */
  async function handOver(entry: MessageOutboxEntry): Promise<HandedOver | null> {
    if (entry.takenAt) return { envelopeId: entry.encryptedEnvelope?.id, accepted: Promise.resolve(entry.takenAt) };
    const leaving = numbering.asItLeaves(entry);
    const { envelope, fanout, deliver } = await seal(leaving);
    const current = await queue.update((entries) => {
      const stored = entries[entry.id];
      // It is just being undone, here or in another tab.
      if (stored?.isTooLate) return undefined;
      if (!stored || !isSame(stored, entry)) return stored;
      stored.text = leaving.text;
      stored.handedOver = true;
      stored.lastAttemptAt = now();
      if (envelope) stored.encryptedEnvelope = envelope;
      if (fanout) stored.fanout = fanout;
      return stored;
    });
    if (!current) return null;
    // As it is by now.
    if (current.text !== leaving.text || sealedIdOf(current) !== (envelope ?? fanout)?.id) return handOver(current);
    numbering.showLeaving(entry, leaving);
    if (!entry.handedOver || (envelope && !entry.encryptedEnvelope)) resending.leavesAnew(entry);
    return { envelopeId: envelope?.id, filedBefore: numbering.filedBefore(entry), accepted: deliver() };
  }

  /**
   * False when the text has to go once more: its reader began a new session while it was on its way, so nobody there can read the
   * envelope that the gateway took.
   */
  async function settleSent(
    entry: MessageOutboxEntry,
    accepted: Exclude<Accepted, false>,
    { envelopeId, filedBefore }: HandedOver,
  ): Promise<boolean> {
    if (resending.isForgotten(envelopeId)) return false;
    const takenAt = timeOf(entry, accepted);
    // Of the text that it unsends, where the gateway was asked for that.
    const told = entry.inPlaceOf && entry.former ? { ...entry, id: entry.former.id, notify: undefined } : entry;
    if (!lateChanges.isTextUnknown(entry, takenAt)) report(told, 'sent');
    if (accepted !== true && !lateChanges.hasTakenPlace(entry, takenAt)) numbering.fileAnew(told, takenAt, filedBefore);
    return strikeOnceStored(entry, takenAt, envelopeId);
  }

  /**
   * First the row: one that is stored as "sending" without a record here was never sent. While a full device has no room for it, the
   * record tells other pages that the text has left.
   */
  async function strikeOnceStored(entry: MessageOutboxEntry, takenAt: number, envelopeId?: string): Promise<boolean> {
    const { saveOrFail, onSaved } = services.stateSaver;
    const strike = () => strikeOff(entry, takenAt, envelopeId);
    try {
      // Twice, since there may be room by now.
      await saveOrFail().catch(saveOrFail);
    } catch {
      unnoted.set(entry.id, envelopeId);
      const note = queue.update((entries) => {
        const stored = entries[entry.id];
        if (stored && stored.encryptedEnvelope?.id === envelopeId) stored.takenAt = takenAt;
      });
      await note.catch((error) => console.warn('[MessageOutbox] the next page sends it again', error));
      onSaved(async () => {
        await strike().catch((error) => console.warn('[MessageOutbox] not noted yet', error));
        if (unnoted.get(entry.id) === envelopeId) unnoted.delete(entry.id);
        await wakeWhenDue();
      });
      return true;
    }
    return strike();
  }

  /** The next page would hand it over once more. False when that is to be. */
  async function strikeOff(entry: MessageOutboxEntry, takenAt: number, envelopeId?: string): Promise<boolean> {
    // Another tab may have sent the text that this one changes, and files it right now by the time at which it was taken.
    if (entry.former) await services.stateSaver.reread([entry.conversationId]);
    const isLate = lateChanges.isLate(entry, takenAt);
    const isOver = await queue.update((entries) => {
      const stored = entries[entry.id];
      if (stored && stored.encryptedEnvelope?.id !== envelopeId) return false;
      if (stored && isLate) {
        lateChanges.refuse(stored, entries, takenAt);
        if (!stored.isTooLate) return false;
      } else {
        lateChanges.hold(entry, entries);
        delete entries[entry.id];
      }
      return stored ?? true;
    });
    if (isLate && typeof isOver === 'object') await lateChanges.undo(isOver);
    if (isOver && !entry.isGroup) void services.features.outbound.groups?.flushSenderKeys(entry.conversationId);
    return isOver !== false;
  }

  /** True when that was the last attempt. A connection that was lost meanwhile does not count. */
  async function settleRefused(entry: MessageOutboxEntry): Promise<boolean> {
    if (!isReady()) return false;
    const isOver = await queue.update((entries) => {
      const stored = entries[entry.id];
      if (!stored) return false;
      stored.attempts++;
      stored.lastAttemptAt = now();
      if (isForGood(entry)) delete stored.handedOver;
      else if (stored.attempts >= MESSAGE_OUTBOX_MAX_ATTEMPTS) delete entries[entry.id];
      return !entries[entry.id];
    });
    if (isOver) report(entry, 'failed');
    return isOver || lateChanges.drop(entry);
  }

  /** A channel has no other readers: its texts have arrived once they are stored. */
  async function keepHere(job: NewJob<MessageOutboxEntry>, keep: Keep): Promise<Delivery> {
    const entry = await keep(job);
    report(job, 'sent');
    if (entry) await strikeOnceStored(entry, now());
    return { outcome: 'sent' };
  }

  /** What stands in front of a text that is being stored must not get a later number than that one has. */
  async function numberAnew() {
    const isStored = (entries: Jobs<MessageOutboxEntry>) => [...storing.keys()].every((id) => entries[id]);
    let moved: MessageOutboxEntry[] | null = null;
    while (!moved) {
      await Promise.allSettled(storing.values());
      moved = await queue.update((entries) => (isStored(entries) ? numbering.numberAnew(entries) : null));
    }
    numbering.showAnew(moved);
  }

  async function attemptFirst(job: NewJob<MessageOutboxEntry>, keep: Keep, turn: Turn): Promise<Delivery> {
    let isKept = false;
    try {
      if (isChannelDid(job.conversationId)) return await keepHere(job, keep);
      // Whatever leaves stands in the user's own history, even if the page ends at this moment.
      const isSignal = job.notify === false;
      const kept = isSignal ? services.stateSaver.storeFirst(() => keep(job)) : keep(job);
      const keeping = kept.finally(() => storing.delete(job.id));
      storing.set(job.id, keeping);
      const [entry] = await Promise.all([keeping, services.stateSaver.save()]);
      isKept = true;
      // Nothing is left to do for a text that was taken back.
      if (!entry) return { outcome: 'sent' };
      if (entry.unanswered) services.session?.gateway.withdraw([entry.unanswered]);
      if (entry.id !== job.id) {
        // It leaves in a moment, behind the text of another tab.
        numbering.showAnew([entry]);
        return { outcome: 'parked' };
      }
      const { entries: waiting, isEarly } = await look();
      const earlier = waiting.some(
        (other) =>
          other.conversationId === entry.conversationId && !other.takenAt && !inFlight.has(other.id) && !isEarly(other),
      );
      if (!isReady() || earlier || isEarly(entry) || numbering.mustWait(entry, waiting)) return { outcome: 'parked' };
      await clock.whenKnown();
      // Nor does it overtake a text that is about to get another id, and that it may speak of.
      if (waiting.some((other) => other.conversationId === entry.conversationId && numbering.isStale(other)))
        return { outcome: 'parked' };
      await turn.begins;
      const handed = await handOver(entry);
      turn.end();
      if (!handed) return { outcome: 'sent' };
      const accepted = await handed.accepted;
      try {
        if (accepted) return { outcome: (await settleSent(entry, accepted, handed)) ? 'sent' : 'parked' };
        await queue.resetAttempts(entry.id);
      } catch (error) {
        // It goes once more, and the gateway recognises what it has.
        console.warn('[MessageOutbox] not noted yet', error);
      }
      return { outcome: 'parked' };
    } catch (error) {
      // The disk is full, also for what this changes here: both are stored once there is room.
      if (!isKept && job.notify === false) services.stateSaver.onSaved(() => void wakeWhenDue());
      // What changes a conversation has to arrive, or both sides would differ from then on. And whoever chose a file or a later time
      // is not there any more to try again.
      if ((job.isGroup && isKept) || job.notify === false || keep !== queue.enqueue)
        return { outcome: 'parked', error };
      await queue.dequeue(job.id).catch(() => undefined);
      report(job, 'failed');
      return { outcome: 'failed', error };
    }
  }

  /** What is written at once also leaves in that order: one may take longer to encrypt, and the next one speak of it. */
  function takeTurn(did: Did): Turn {
    let end = () => {};
    const isOver = new Promise<void>((resolve) => {
      end = resolve;
    });
    const begins = new Promise<void>((begin) => {
      void inTurnOf(did, () => {
        begin();
        return isOver;
      });
    });
    return { begins, end };
  }

  async function deliver(given: NewJob<MessageOutboxEntry>, keep: Keep): Promise<Delivery> {
    const expireAt = envelopeExpiry(given.text);
    const job = expireAt === undefined ? given : { ...given, lastsMs: expireAt - now() };
    inFlight.add(job.id);
    const message = reactedTo(job);
    if (message) chosen.set(message, job.id);
    const turn = takeTurn(job.conversationId);
    const delivery = await attemptFirst(job, keep, turn).finally(() => {
      turn.end();
      inFlight.delete(job.id);
    });
    if (delivery.outcome === 'parked') void wakeWhenDue();
    return delivery;
  }

  /** Another tab may have stored a text right before it was closed, and this one has yet to read it: what is waiting, or spoken of. */
  function isNewHere(entry: MessageOutboxEntry): boolean {
    const state = store.get();
    const [control, did, me] = [signalOf(entry), entry.conversationId, state.myIdentity?.did ?? ''];
    if (control && 'msgId' in control) return !findTarget(control, { senderDid: me, threadDid: did }, state);
    const isRow = ({ isSelf, id }: ChatMessage) => isSelf && id === entry.id;
    return entry.notify !== false && !messagesOf(state.conversations, did).some(isRow);
  }

  /** The page in which it was written may have ended before it stored what that changes on this side. */
  async function takeEffectHere(entry: MessageOutboxEntry) {
    const { myIdentity: me } = store.get();
    if (!me) return;
    store.set('conversations', (all) => withWaiting(all, [entry], me));
    const control = signalOf(entry);
    if (!control || control.kind === 'refused') return;
    if (isOutdone(entry, await queue.getAll()) || (chosen.get(reactedTo(entry)) ?? 0) > entry.id) return;
    // Not by a clock that was ahead: nothing that others choose later would hold here.
    const rowId = entry.id - now() > MOST_AHEAD_MS ? now() : entry.id;
    const source = { threadDid: entry.conversationId, actorDid: me.did, isSelf: true, rowId };
    applyControl(control, source, { store, services });
  }

  /** Of one conversation, in its order: none may overtake one that has to wait. Answers what becomes of each text. */
  async function handOverThread(
    thread: readonly MessageOutboxEntry[],
    { entries, isEarly }: Awaited<ReturnType<typeof look>>,
  ): Promise<Promise<keyof OutboxFlushResult | null>[]> {
    const outcomes = [];
    let isHeld = false;
    for (const entry of thread) {
      if (!isReady()) break;
      // First of all: whatever else holds it up, it needs a later number again.
      if (numbering.mustWait(entry, entries)) isHeld = true;
      if (isHeld || !canBeSent(entry) || isEarly(entry)) continue;
      if (inFlight.has(entry.id) || dueAt(entry) > now()) {
        // Texts that would have been given up by then no longer wait for it.
        isHeld = entry.attempts < MESSAGE_OUTBOX_MAX_ATTEMPTS;
        continue;
      }
      isHeld = entry.isAgain === true && !portions.mayLeave(entry, entries);
      if (isHeld) continue;
      const mayBeLate = entry.isTooLate || (!entry.handedOver && !isBehindText(entry));
      if (mayBeLate && (await lateChanges.drop(entry))) continue;
      // What is written at this moment waits behind it, or goes first and sees that this one has yet to leave.
      const turn = takeTurn(entry.conversationId);
      await turn.begins;
      inFlight.add(entry.id);
      const handed = await handOver(entry)
        .catch((error): HandedOver => {
          console.warn('[MessageOutbox] attempt failed', error);
          isHeld = true;
          return { accepted: Promise.resolve(false) };
        })
        .finally(turn.end);
      if (handed && !entry.former) await takeEffectHere(entry);
      const settle = async () => {
        if (!handed) return null;
        const accepted = await handed.accepted;
        if (!accepted) return (await settleRefused(entry)) ? 'failed' : null;
        // What came too late may be undone already, by another tab.
        if (entry.former && !lateChanges.isLate(entry, timeOf(entry, accepted))) await takeEffectHere(entry);
        return (await settleSent(entry, accepted, handed)) ? 'sent' : null;
      };
      const noted = settle().catch((error) => {
        console.warn('[MessageOutbox] not noted yet', error);
        return null;
      });
      outcomes.push(noted.finally(() => inFlight.delete(entry.id)));
    }
    return outcomes;
  }

  async function dropConversation(did: Did): Promise<void> {
    await services.mediaOutbox.dropConversation(did);
    const isListed = findContact(store.get().contacts, did) !== undefined;
    const dropped = await queue.update((entries) => {
      const going = Object.values(entries).filter(
        (entry) => sameDid(entry.conversationId, did) && !(isForGood(entry) && (isListed || entry.former)),
      );
      for (const { id } of going) delete entries[id];
      return going;
    });
    withdraw(dropped);
  }

  /** On another device, or right before the page ended that would have dropped what waits for them. */
  async function dropBlocked() {
    const { blockedPeers } = store.get();
    if (!blockedPeers.length) return;
    const texts = (await queue.getAll()).filter((entry) => !isForGood(entry));
    const dids = [...texts, ...(await services.mediaOutbox.getAll())].map(({ conversationId }) => conversationId);
    for (const did of new Set(dids)) if (isBlocked(blockedPeers, did)) await dropConversation(did);
  }

  /**
   * Hands over what is due: the run ends before the gateway has confirmed it. The conversations go side by side, since the keys of some
   * people take long to find, or are not there.
   */
  async function handOverWaiting() {
    await dropBlocked();
    const waiting = await look();
    const threads = new Map<Did, MessageOutboxEntry[]>();
    for (const entry of waiting.entries) {
      const thread = threads.get(entry.conversationId);
      if (thread) thread.push(entry);
      else threads.set(entry.conversationId, [entry]);
    }
    const runs = [...threads.values()].map((thread) =>
      handOverThread(thread, waiting).catch((error) => {
        console.warn('[MessageOutbox] a conversation has to wait', error);
        return [];
      }),
    );
    return (await Promise.all(runs)).flat();
  }

  /** One timer for the earliest text that waits, while there is a connection; a new connection flushes by itself. */
  async function wakeWhenDue() {
    const { entries, isEarly } = await look();
    const waiting = entries.filter((entry) => canBeSent(entry) && !inFlight.has(entry.id) && !isEarly(entry));
    clearTimeout(timer);
    if (!waiting.length || !isReady()) return;
    // Never at once: another tab may be at it.
    const delay = Math.max(1_000, Math.min(...waiting.map(dueAt)) - now());
    timer = setTimeout(() => {
      flush().catch((error) => console.warn('[MessageOutbox] flush failed', error));
    }, delay);
  }

  /** Sends what is due. Nothing when another run, here or in another tab, is at it. */
  async function flush(): Promise<OutboxFlushResult> {
    const result = { sent: 0, failed: 0 };
    if (!isReady()) return result;
    try {
      const handed = await queue.exclusively(async () => {
        await clock.whenKnown();
        const waiting = await queue.getAll();
        const stale = waiting.filter(numbering.isStale);
        // Rows of the former move along, also those that another tab has just stored.
        const toRead = [...stale, ...waiting.filter(isNewHere)];
        if (toRead.length) await services.stateSaver.reread(toRead.map(({ conversationId }) => conversationId));
        if (stale.length) await numberAnew();
        return handOverWaiting();
      });
      await wakeWhenDue();
      for (const outcome of await Promise.all(handed ?? [])) if (outcome) result[outcome]++;
    } finally {
      // Also after a write that failed.
      await wakeWhenDue();
    }
    if (result.sent < PORTION) return result;
    // There may be another one.
    const rest = await flush();
    return { sent: result.sent + rest.sent, failed: result.failed + rest.failed };
  }

  return {
    enqueue: queue.enqueue,
    dequeue: queue.dequeue,
    getPendingCount: queue.getPendingCount,
    clear: async (): Promise<void> => void (await Promise.all([queue.clear(), services.mediaOutbox.clear()])),
    resetAttempts: queue.resetAttempts,
    flush,
    /** Called now and then: a tab that was closed right after its user wrote may have left a text behind. */
    wakeWhenDue,

    /** Called now and then: a page may have ended between the record of a text and its row. */
    async failLost(): Promise<void> {
      if (!selectWaiting(store.get())) return;
      // In the order in which they go. The second look fails with the disk, which must not look like empty outboxes.
      const uploads = await services.mediaOutbox.getAll();
      const texts = await queue.update((entries) => Object.values(entries));
      const waiting = new Set([...uploads, ...texts].map(({ id }) => id));
      store.set('conversations', (all) => failLostSends(all, waiting, now()));
    },

    /** What waits for a connection or another attempt. Control traffic is nothing to look at. */
    getAll: async (): Promise<MessageOutboxEntry[]> =>
      (await getWaiting()).filter((entry) => entry.notify !== false && !(isReady() && inFlight.has(entry.id))),

    /** Stores a new text and tries to send it at once. A text that nobody can read for lack of keys fails instead of waiting. */
    deliver: (job: NewJob<MessageOutboxEntry>): Promise<Delivery> => deliver(job, queue.enqueue),

    /** The same for one that speaks of a file, which waited among the uploads until now. */
    deliverUploaded: (job: NewJob<MessageOutboxEntry>): Promise<Delivery> =>
      deliver(job, (job) => queue.takeOver(job, MEDIA_OUTBOX_KEY)).finally(wakeWhenDue),

    /** And for one that waited for its time. */
    deliverScheduled: (job: NewJob<MessageOutboxEntry>): Promise<Delivery> =>
      deliver(job, (job) => queue.takeOver(job, SCHEDULED_MESSAGES_KEY)),

    /** Another device has these texts, and may send them. Here they wait for the user's word. */
    async holdBack(): Promise<void> {
      const held = await queue.update((entries) => {
        const texts = Object.values(entries).filter(({ notify, takenAt }) => notify !== false && !takenAt);
        for (const { id } of texts) delete entries[id];
        return texts;
      });
      resending.showHeldBack(held);
    },

    /** Takes a deleted message out of the outbox. One that somebody may have is not sent again. */
    async takeBack(id: MessageId): Promise<void> {
      // In the order in which it would go: so it is found in one of them.
      if ((await services.mediaOutbox.takeBack(id)) || (await scheduled.dequeue(id))) return;
      withdraw([await queue.dequeue(id)]);
    },

    /** What had left, and is gone from its conversation before that was ever stored, must not come back with the next page. */
    async forget(gone: readonly ChatMessage[]): Promise<void> {
      const idsOf = (row: ChatMessage) => (row.isSelf ? [row.id, sharedIdOf(row)] : []);
      const ids = new Set(gone.flatMap(idsOf));
      const { conversations, overdue, storedStateLoaded } = store.get();
      if (!ids.size || !storedStateLoaded) return;
      const left = withOverdue(conversations, overdue);
      const entries = (await queue.getAll()).filter(
        ({ id, conversationId, takenAt }) =>
          takenAt && ids.has(id) && !messagesOf(left, conversationId).some((row) => idsOf(row).includes(id)),
      );
      if (!entries.length) return;
      await queue.update((stored) => {
        for (const { id } of entries) delete stored[id];
      });
    },

    /** Of what is gone from the conversation. */
    async emptyQuotes(did: Did, isGone: IsGone): Promise<void> {
      await services.mediaOutbox.emptyQuotes(did, isGone);
      await queue.update((entries) => emptyWaitingQuotes(entries, did, isGone));
    },

    /**
     * Takes back a message that is unsent. True when it never left, so that nobody needs to hear of it: `show` has
     * changed its row by then. Until that is stored the word for the others waits in its place. If the page ends, it
     * takes effect here, and they do not know of what.
     */
    async unsend(id: MessageId, word: string, show: () => void): Promise<boolean> {
      if (await services.mediaOutbox.takeBack(id)) {
        show();
        return true;
      }
      const wordId = id + Math.random();
      inFlight.add(wordId);
      try {
        const isUnseen = await queue.update((entries) => {
          const entry = entries[id];
          if (!entry || entry.handedOver) return false;
          const { conversationId, isGroup, createdAt } = entry;
          delete entries[id];
          entries[wordId] = { id: wordId, conversationId, isGroup, createdAt, attempts: 0, text: word, notify: false };
          return true;
        });
        if (!isUnseen) return false;
        show();
        const saved = services.stateSaver.saveOrFail();
        await saved.then(() => queue.dequeue(wordId)).catch(() => undefined);
        return true;
      } finally {
        inFlight.delete(wordId);
      }
    },

    /**
     * Puts an edited message in its new words. True when it never left and now carries them; else the peer has to be
     * told.
     */
    rewrite: (id: MessageId, body: string, editedAt: number): Promise<boolean> =>
      queue.update((entries) => {
        const entry = entries[id];
        if (!entry || entry.handedOver) return false;
        entry.text = encodeRichMessage({ ...decodeEnvelope(entry.text), body });
        entry.editedAt = editedAt;
        delete entry.encryptedEnvelope;
        return true;
      }),

    /**
     * When a conversation is cleared or deleted, or its person blocked. What unsends or edits a message still reaches those who have it,
     * and so does a timer while the conversation stands in the list.
     */
    dropConversation,

    forgetEnvelopes: resending.forgetEnvelopes,

    /** Their device cannot read what it had not received yet. Fails when that cannot be stored. */
    async sendAgain(did: Did): Promise<void> {
      await clock.whenKnown();
      // Another tab may just have written to them.
      await services.stateSaver.reread([did]);
      portions.begin(did);
      await resending.waitAgain(did);
      void flush().catch((error) => console.warn('[MessageOutbox] flush failed', error));
    },

    /** What a gateway has dropped, as somebody has found who reads; in a group for them alone. */
    async sendMissing(did: Did, gaps: readonly Gap[], groupId?: GroupId): Promise<void> {
      if (!groupId) {
        await resending.sendMissing(did, gaps);
        await flush();
        return;
      }
      const rows = resending.missedBy(did, gaps, groupId);
      const texts = rows.map(({ text }) => naming({ conversationId: groupId, text }));
      await services.features.outbound.groups?.sendAgain(groupId, did, texts);
    },

    stop: (): void => clearTimeout(timer),
  };
}

export type MessageOutbox = ReturnType<typeof createMessageOutbox>;

declare module '../../foundation/app' {
  interface Services {
    messageOutbox: MessageOutbox;
  }
}
