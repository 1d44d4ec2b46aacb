/** Checks envelopes, stores them, and tells their senders what became of them. */
import { type Fields, readFields, readText } from '../../src/foundation/readers';
import type { Did } from '../../src/foundation/records';
import type { RelayEnvelope } from '../../src/gateway/wire';
import type { Alerts } from '../alerts';
import { wasDoubted } from '../clock';
import { BYTES_COUNTED_AS_FRAME, type Connection, type FrameHandlers } from '../connection';
import { personDid } from '../credentials';
import { createQuota } from '../rates';
import type { Refusals } from '../refusals';
import type { Sources } from '../sources';
import type { Delivery } from './delivery';
import { type Call, deliveryId, envelopeKey, type Filed, type FiledNow, type Mailbox, type Wake } from './mailbox';

const ENVELOPE_TYPES: Record<RelayEnvelope['type'], true> = {
  MESSAGE: true,
  PREKEY_MESSAGE: true,
  SESSION_RESET: true,
  GROUP_FANOUT: true,
  FRIEND_REQUEST: true,
};
/** A group has up to 200 members. The limit is higher, because a message that waited in the app may name people who have left since. */
const MAX_RECIPIENTS_PER_ENVELOPE = 250;
/** For the rate limit, this many further recipients count as much as another frame. */
const RECIPIENTS_COSTING_ONE_FRAME = 10;
/** If the gateway already has an envelope that is sent again, this share of the frame's cost is given back to the sender's rate limit. */
const DUPLICATE_REFUND_SHARE = 0.9;
/**
 * A call invitation is kept for longer than the other signals of a call, because a late invitation still becomes a notice about a missed
 * call. The others are useless later.
 */
const CALL_INVITATION_KEPT_MS = 7 * 60_000;
const CALL_SIGNAL_KEPT_MS = 60_000;
/**
 * A fleeting signal is kept for this long for people whose connection breaks at that moment. For people who are away it is not kept at all.
 */
const FLEETING_SIGNAL_KEPT_MS = 10_000;
/** The most ids of envelopes in one answer to a heartbeat. Apps ask for an answer long before there are so many. */
const MAX_IDS_PER_ANSWER = 10_000;
/** The memory for the ids in an answer is counted in steps of this many ids. */
const IDS_PER_MEMORY_UPDATE = 100;
const MEMORY_PER_ID_BYTES = 500;
const FAILED_ENVELOPE_REMEMBERED_MS = 3_600_000;
/**
 * One sender is told about at most this many full mailboxes in a minute. Without a limit, envelopes to invented people would fill the
 * memory with notes about whom the sender was told of.
 */
const MAX_FULL_MAILBOX_NOTICES_PER_MINUTE = 100;
/**
 * If more envelopes than this from one IP address reach full mailboxes within a minute, the gateway logs the address. Long envelopes count
 * as several.
 */
const MAX_ENVELOPES_TO_FULL_MAILBOXES_PER_MINUTE = 100;
/** Limits for the fields that the gateway notes in addition to the envelope. */
const MAX_GROUP_ID_LENGTH = 100;
const MAX_CALL_ID_LENGTH = 100;
const MAX_CALL_ACTION_LENGTH = 20;

type Deps = {
  mailbox: Mailbox;
  delivery: Delivery;
  alerts: Alerts;
  noteRefusal: Refusals;
  sources: Pick<Sources, 'addressOf'>;
  now(): number;
  report(event: string, error: unknown): void;
};

/** Reads the unencrypted fields by which the sender marks signals of a call. */
function callOf(envelope: Fields): Call | undefined {
  const [id, action] = [
    readText(envelope.call_id, MAX_CALL_ID_LENGTH),
    readText(envelope.call_action, MAX_CALL_ACTION_LENGTH),
  ];
  if (envelope.kind !== 'call' || id === undefined || action === undefined) return undefined;
  return { id, action, mode: envelope.mode === 'video' ? 'video' : 'audio' };
}

/** The connection of the sender waits for this promise, so a flood is not read faster than the gateway can handle it. */
const allOf = (alerted: Promise<void>[]) => (alerted.length ? Promise.all(alerted).then(() => {}) : undefined);

/** What the next answer to a heartbeat reports to a connection. */
type Notes = {
  /** Ids of the envelopes that were refused since the last answer. */
  refused?: string[];
  /** Ids of accepted messages with the time at which each was first accepted, also if it was sent again. */
  taken?: [id: string, takenAt: number][];
};

export function createRelay({ mailbox, delivery, alerts, noteRefusal, sources, now, report }: Deps) {
  const fullNotices = createQuota(1, 60_000, now);
  const noticesTo = createQuota(MAX_FULL_MAILBOX_NOTICES_PER_MINUTE, 60_000, now);
  const intoFull = createQuota(MAX_ENVELOPES_TO_FULL_MAILBOXES_PER_MINUTE, 60_000, now);
  const failures = createQuota(1, FAILED_ENVELOPE_REMEMBERED_MS, now);
  const notes = new WeakMap<Connection, Notes>();

  function notesFor(connection: Connection): Notes {
    let current = notes.get(connection);
    if (!current) {
      current = {};
      notes.set(connection, current);
    }
    return current;
  }

  function addEntry<T>(from: Connection, list: T[], entry: T) {
    if (list.length >= MAX_IDS_PER_ANSWER) return;
    list.push(entry);
    if (list.length % IDS_PER_MEMORY_UPDATE === 0) from.hold(IDS_PER_MEMORY_UPDATE * MEMORY_PER_ID_BYTES);
  }

  function noteFull(sender: Did, recipient: Did, bytes: number) {
    const settings = 'HALVEX_MAILBOX_COUNT, HALVEX_MAILBOX_MB';
    noteRefusal(recipient, 'has a full mailbox: nobody can write there', settings);
    const address = sources.addressOf(sender);
    for (let frames = 0; frames <= bytes / BYTES_COUNTED_AS_FRAME; frames++) intoFull.add(address);
    if (intoFull.isSpent(address))
      noteRefusal(address || 'somebody whose address no proxy names', 'floods full mailboxes', settings);
  }

  /**
   * A sender may always learn that an envelope was refused. But if other envelopes were removed to make space for it, this shows that the
   * recipient is away. So only senders who may know that are told.
   */
  function tellFull(from: Connection, recipient: Did, { stored, dropped }: Pick<FiledNow, 'stored' | 'dropped'>) {
    if (noticesTo.isSpent(from.did) || !fullNotices.take(`${from.did} ${recipient}`)) return;
    noticesTo.add(from.did);
    const tell = () => from.send({ event: 'MAILBOX_FULL', recipient_did: recipient, stored, dropped });
    if (!stored) return tell();
    alerts.mayHearOfAbsence(from.did, recipient).then(
      (may) => may && tell(),
      (error) => report('nobody was told of a full mailbox', error),
    );
  }

  function accept(
    from: Connection,
    data: Fields,
    recipientsOf: (envelope: Fields) => unknown[],
    single: boolean,
    envelopeText?: string,
  ): void | Promise<void> {
    const envelope = readFields(data.envelope);
    if (!envelope) return;
    const { id } = envelope;
    // The notes for the next answer are fetched now, because a heartbeat may send them before this envelope is stored.
    const currentNotes = notesFor(from);
    const refuse = () => {
      if (typeof id !== 'string') return;
      currentNotes.refused ??= [];
      addEntry(from, currentNotes.refused, id);
    };
    if (!(typeof envelope.type === 'string' && Object.hasOwn(ENVELOPE_TYPES, envelope.type))) return refuse();
    // Friend requests are not encrypted, so this check is what keeps them from being forged.
    if (envelope.sender_did !== from.did && personDid(envelope.sender_did) !== from.did) return refuse();
    const keyOwner = readFields(envelope.sk)?.sender_did;
    if (keyOwner !== undefined && personDid(keyOwner) !== from.did) return refuse();
    const listed = recipientsOf(envelope);
    if (listed.length > MAX_RECIPIENTS_PER_ENVELOPE) return refuse();
    const dids = listed.map(personDid);
    const recipients = (single ? dids : [...new Set(dids)]).filter(
      (did) => did !== undefined && (single || did !== from.did),
    );
    if (single && !recipients.length) return refuse();

    const quiet = envelope.notify === false || data.notify === false;
    // Whether the envelope has keys, an invitation, an edit or an unsending. Without these, other messages cannot be read or are outdated.
    const isService = envelope.service === true;
    // In a group, each member is called by an envelope of their own.
    const call = single ? callOf(envelope) : undefined;
    const isFleeting = quiet && !call && envelope.fleeting === true;
    const callKeptMs = call && (call.action === 'invite' ? CALL_INVITATION_KEPT_MS : CALL_SIGNAL_KEPT_MS);
    // Only the sender of a message to one person is told that the recipient is away. A call is different, because it does not arrive later.
    const tellsSender = single && !isService && !call;
    const keptMs = isFleeting ? FLEETING_SIGNAL_KEPT_MS : callKeptMs;
    const text = envelopeText ?? JSON.stringify(envelope);
    const wake: Wake | undefined = quiet
      ? undefined
      : {
          sender: from.did,
          // Messages and invitations to a group contain its id.
          group: readText(envelope.group_id, MAX_GROUP_ID_LENGTH),
          call,
          tellSender: tellsSender,
          isRequest: envelope.type === 'FRIEND_REQUEST' || undefined,
        };
    const item = mailbox.createItem(envelopeKey(from.did, envelope.id, text), text, keptMs, wake);
    item.isService = isService;
    item.isFleeting = isFleeting;

    const costFor = (readers: number) =>
      Math.max(0, readers - 1) * (1 / RECIPIENTS_COSTING_ONE_FRAME + text.length / BYTES_COUNTED_AS_FRAME);
    const spent = recipients.length > 1 ? from.spend(costFor(recipients.length)) : 0;

    function fail(error: unknown) {
      report('a message could not be filed', error);
      // Without an answer, the app sends the envelope again on its next connection. If storing the envelope fails there, too, it is
      // refused, because otherwise the app would try forever.
      if (failures.take(item.key)) from.cut();
      else refuse();
    }

    /** Returns promises that resolve when the people who are away are being woken. */
    function finish(results: [Did, Filed][]): Promise<void>[] {
      const alerted: Promise<void>[] = [];
      // After a lost connection, an app sends its whole outbox again. Envelopes that the gateway already has must not use up the rate
      // limit, or the app would never reach the end of a long outbox.
      const news = results.filter((result): result is [Did, FiledNow] => 'stored' in result[1]);
      // The sender gets the time that the readers have, so that all show the message at the same place.
      const [, first] = results[0] ?? [];
      const takenAt = first && 'takenAt' in first ? first.takenAt : item.acceptedAt;
      if ((!quiet || isService) && first && !wasDoubted(takenAt) && typeof id === 'string') {
        currentNotes.taken ??= [];
        addEntry(from, currentNotes.taken, [id, takenAt]);
      }
      // Never gives back more of the rate limit than was charged, or a flood could go on forever.
      const left = Math.max(0, spent - costFor(news.length)) + (news.length ? 0 : DUPLICATE_REFUND_SHARE);
      if (left) from.giveBack(left);
      const isRefused = news.length > 0 && news.length === results.length && !news.some(([, { stored }]) => stored);
      if (isRefused) refuse();
      for (const [recipient, { stored, dropped, isFull, place, n }] of news) {
        if (isFull) noteFull(from.did, recipient, text.length);
        // An envelope that its sender sees as failed must not be delivered.
        if (place === 'here' && !isRefused) delivery.deliver(item, recipient, n);
        if (tellsSender && (!stored || (dropped && place === 'away'))) tellFull(from, recipient, { stored, dropped });
        if (isFleeting && stored && place === 'away' && n)
          mailbox.settle(recipient, [[deliveryId(item, recipient), n]]);
        if (call && (stored || call.action !== 'invite')) alerted.push(alerts.noteCall(from.did, recipient, call));
        if (!wake || !stored) continue;
        if (place === 'here') delivery.watch(recipient, n, wake);
        else if (place === 'away') alerted.push(alerts.absent(recipient, n, wake, () => mailbox.woken(recipient, n)));
      }
      return alerted;
    }

    let results: ReturnType<Mailbox['file']>;
    try {
      // Signals of a call count as important, because a call would ring on without the signal that ends it.
      results = mailbox.file(item, from.did, recipients as Did[], quiet && !isService && !call);
    } catch (error) {
      return fail(error);
    }
    if ('then' in results) return results.then((filed) => allOf(finish(filed)), fail);
    const alerted = finish(results);
    return alerts.isBehind() ? allOf(alerted) : undefined;
  }

  return {
    Relay: (from: Connection, data: Fields, envelopeText?: string) =>
      accept(from, data, (envelope) => [envelope.recipient_did], true, envelopeText),
    RelayFanout: (from, data) =>
      accept(from, data, () => (Array.isArray(data.recipients) ? data.recipients : []), false),
    /**
     * Returns the notes about all envelopes since the last call of this function, and forgets them. They are complete when all of these
     * envelopes are stored.
     */
    takeNotes(connection: Connection): Notes {
      const current = notesFor(connection);
      notes.delete(connection);
      connection.letGo();
      return current;
    },
  } satisfies Pick<FrameHandlers, 'Relay' | 'RelayFanout'> & Record<string, unknown>;
}
