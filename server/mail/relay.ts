/** Accepts envelopes from clients: checks and stores them, has them delivered, and tells the senders whether they were accepted. */
import { type Fields, readFields, readText } from '../../src/foundation/readers';
import type { Did } from '../../src/foundation/records';
import type { RelayEnvelope } from '../../src/gateway/wire';
import type { Alerts } from '../alerts';
import { wasDoubted } from '../clock';
import { BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT, type Connection, type FrameHandlers } from '../connection';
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
/**
 * How many recipients a group message can have. A group has up to 200 members. The limit is higher, because a message that waited in the
 * sender's app may name members who have left since.
 */
const MAX_RECIPIENTS_PER_ENVELOPE = 250;
/** For the sender's rate limit, a group message counts as one frame, and as one more for each ten recipients. */
const RECIPIENTS_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT = 10;
/** An envelope that the gateway already has costs the sender less: this share of one frame is given back to the sender's rate limit. */
const RATE_LIMIT_REFUND_FOR_DUPLICATE_ENVELOPE = 0.9;
/**
 * How long an invitation to a call waits for a person who is away. This is longer than for the other signals of a call, because an app that
 * gets the invitation late still shows a missed call. The others are useless later.
 */
const UNDELIVERED_CALL_INVITATION_KEPT_MS = 7 * 60_000;
const UNDELIVERED_CALL_SIGNAL_KEPT_MS = 60_000;
/** How long a signal such as typing waits for a person whose connection has just broken. It is not stored for people who are away. */
const UNDELIVERED_TYPING_SIGNAL_KEPT_MS = 10_000;
/** How many ids of envelopes the gateway collects for one answer to a heartbeat. Apps send a heartbeat long before there are so many. */
const DROP_FURTHER_ENVELOPE_IDS_FROM_HEARTBEAT_ANSWER_AFTER = 10_000;
/**
 * The gateway collects ids of envelopes for its next answer to a heartbeat. After this many new ids, it estimates again how much memory they
 * use. Doing so for each new id would be slow.
 */
const ENVELOPE_IDS_ADDED_BETWEEN_MEMORY_ESTIMATES = 100;
const ESTIMATED_MEMORY_PER_ENVELOPE_ID_IN_HEARTBEAT_ANSWER_BYTES = 500;
const REFUSE_ENVELOPE_IF_STORING_FAILS_AGAIN_WITHIN_MS = 3_600_000;
/**
 * How many full mailboxes one sender is told about in a minute. The gateway remembers each notice, so that it does not repeat it. Without a
 * limit, envelopes to thousands of invented people would fill its memory.
 */
const MAX_FULL_MAILBOX_NOTICES_TO_SENDER_PER_MINUTE = 100;
/**
 * If one IP address sends more envelopes than this to full mailboxes within a minute, the gateway logs the address. A long envelope counts
 * as several.
 */
const LOG_IP_ABOVE_FULL_MAILBOX_ENVELOPES_PER_MINUTE = 100;
/**
 * For its own use when it sends push notifications, the gateway notes these fields of an envelope, cut to so many characters. The envelope
 * itself stays unchanged.
 */
const GROUP_ID_NOTED_FOR_PUSH_CUT_TO_LENGTH = 100;
const RINGING_CALL_ID_CUT_TO_LENGTH = 100;
const CALL_SIGNAL_KIND_NOTED_FOR_PUSH_CUT_TO_LENGTH = 20;

type Deps = {
  mailbox: Mailbox;
  delivery: Delivery;
  alerts: Alerts;
  noteRefusal: Refusals;
  sources: Pick<Sources, 'addressOf'>;
  now(): number;
  report(event: string, error: unknown): void;
};

/**
 * If the envelope is a signal of a call, returns the id of the call, the kind of signal, and whether it is a video call. These fields are
 * not encrypted.
 */
function callOf(envelope: Fields): Call | undefined {
  const [id, action] = [
    readText(envelope.call_id, RINGING_CALL_ID_CUT_TO_LENGTH),
    readText(envelope.call_action, CALL_SIGNAL_KIND_NOTED_FOR_PUSH_CUT_TO_LENGTH),
  ];
  if (envelope.kind !== 'call' || id === undefined || action === undefined) return undefined;
  return { id, action, mode: envelope.mode === 'video' ? 'video' : 'audio' };
}

/**
 * Resolves when all these push notifications are being sent. Until then, the sender's frame counts as unfinished, so that a flood of
 * messages is not read faster than push notifications can be sent.
 */
const allOf = (alerted: Promise<void>[]) => (alerted.length ? Promise.all(alerted).then(() => {}) : undefined);

/** What the gateway will tell a client with its next answer to a heartbeat. */
type Notes = {
  /** The ids of envelopes that were refused since the last answer to a heartbeat. */
  refused?: string[];
  /**
   * Tells the sender's app which messages and important signals were accepted since the last answer to a heartbeat, and when. Those
   * accepted while the gateway doubted its clock are left out. A message that was sent again has the time at which it was first accepted.
   */
  taken?: [id: string, takenAt: number][];
};

export function createRelay({ mailbox, delivery, alerts, noteRefusal, sources, now, report }: Deps) {
  const fullNotices = createQuota(1, 60_000, now);
  const noticesTo = createQuota(MAX_FULL_MAILBOX_NOTICES_TO_SENDER_PER_MINUTE, 60_000, now);
  const intoFull = createQuota(LOG_IP_ABOVE_FULL_MAILBOX_ENVELOPES_PER_MINUTE, 60_000, now);
  const failures = createQuota(1, REFUSE_ENVELOPE_IF_STORING_FAILS_AGAIN_WITHIN_MS, now);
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
    if (list.length >= DROP_FURTHER_ENVELOPE_IDS_FROM_HEARTBEAT_ANSWER_AFTER) return;
    list.push(entry);
    if (list.length % ENVELOPE_IDS_ADDED_BETWEEN_MEMORY_ESTIMATES === 0)
      from.hold(
        ENVELOPE_IDS_ADDED_BETWEEN_MEMORY_ESTIMATES * ESTIMATED_MEMORY_PER_ENVELOPE_ID_IN_HEARTBEAT_ANSWER_BYTES,
      );
  }

  function noteFull(sender: Did, recipient: Did, bytes: number) {
    const settings = 'HALVEX_MAILBOX_COUNT, HALVEX_MAILBOX_MB';
    noteRefusal(recipient, 'has a full mailbox: nobody can write there', settings);
    const address = sources.addressOf(sender);
    for (let frames = 0; frames <= bytes / BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT; frames++) intoFull.add(address);
    if (intoFull.isSpent(address))
      noteRefusal(address || 'somebody whose address no proxy names', 'floods full mailboxes', settings);
  }

  /**
   * Tells a sender that the mailbox of a recipient is full. If the envelope was refused, every sender is told. If other envelopes were
   * removed to make space for it, the notice shows that the recipient is away, so only senders who may know that get it.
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
    // The result for this envelope is added to the notes for the next answer to a heartbeat. This answer waits until the envelope is
    // stored.
    const currentNotes = notesFor(from);
    const refuse = () => {
      if (typeof id !== 'string') return;
      currentNotes.refused ??= [];
      addEntry(from, currentNotes.refused, id);
    };
    if (!(typeof envelope.type === 'string' && Object.hasOwn(ENVELOPE_TYPES, envelope.type))) return refuse();
    // The sender that an envelope names has to be the account that has logged in. Friend requests are not encrypted, so nothing else would
    // prove from whom they are.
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
    // Whether the envelope is an important signal: keys, an invitation, an edit, or that a message was unsent. If it were lost, other
    // messages could not be read, or would stay outdated.
    const isService = envelope.service === true;
    // The signals of a call always go to one person. In a group call, each member gets an envelope of their own.
    const call = single ? callOf(envelope) : undefined;
    const isFleeting = quiet && !call && envelope.fleeting === true;
    const callKeptMs =
      call && (call.action === 'invite' ? UNDELIVERED_CALL_INVITATION_KEPT_MS : UNDELIVERED_CALL_SIGNAL_KEPT_MS);
    // Whether to tell the sender that the recipient is away and will get the message later. This is only done for messages to one person,
    // and not for calls.
    const tellsSender = single && !isService && !call;
    const keptMs = isFleeting ? UNDELIVERED_TYPING_SIGNAL_KEPT_MS : callKeptMs;
    const text = envelopeText ?? JSON.stringify(envelope);
    const wake: Wake | undefined = quiet
      ? undefined
      : {
          sender: from.did,
          // If the envelope is a message to a group or an invitation to one: the id of the group.
          group: readText(envelope.group_id, GROUP_ID_NOTED_FOR_PUSH_CUT_TO_LENGTH),
          call,
          tellSender: tellsSender,
          isRequest: envelope.type === 'FRIEND_REQUEST' || undefined,
        };
    const item = mailbox.createItem(envelopeKey(from.did, envelope.id, text), text, keptMs, wake);
    item.isService = isService;
    item.isFleeting = isFleeting;

    const costFor = (readers: number) =>
      Math.max(0, readers - 1) *
      (1 / RECIPIENTS_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT + text.length / BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT);
    const spent = recipients.length > 1 ? from.spend(costFor(recipients.length)) : 0;

    function fail(error: unknown) {
      report('a message could not be filed', error);
      // If storing the envelope has failed for the first time, the connection is closed without an answer, so that the app sends the
      // envelope again. If it fails again, the envelope is refused, because otherwise the app would try forever.
      if (failures.take(item.key)) from.cut();
      else refuse();
    }

    /**
     * Delivers the envelope to recipients who are connected, and has push notifications sent to the others. Returns a promise for each of
     * these push notifications, which resolves when it is being sent.
     */
    function finish(results: [Did, Filed][]): Promise<void>[] {
      const alerted: Promise<void>[] = [];
      // Recipients for whom the gateway did not have this envelope already. Only they count for the rate limit. After a lost connection, an
      // app sends its whole outbox again, and would otherwise never reach the end of a long one.
      const news = results.filter((result): result is [Did, FiledNow] => 'stored' in result[1]);
      // Tell the sender's app the same time of acceptance as the readers' apps, so that all of them show the message at the same place.
      const [, first] = results[0] ?? [];
      const takenAt = first && 'takenAt' in first ? first.takenAt : item.acceptedAt;
      if ((!quiet || isService) && first && !wasDoubted(takenAt) && typeof id === 'string') {
        currentNotes.taken ??= [];
        addEntry(from, currentNotes.taken, [id, takenAt]);
      }
      // Recipients who already had this envelope hardly count for the sender's rate limit, so what was counted for them is given back.
      // Giving back more than was counted would switch the limit off for a flood of duplicates.
      const left =
        Math.max(0, spent - costFor(news.length)) + (news.length ? 0 : RATE_LIMIT_REFUND_FOR_DUPLICATE_ENVELOPE);
      if (left) from.giveBack(left);
      const isRefused = news.length > 0 && news.length === results.length && !news.some(([, { stored }]) => stored);
      if (isRefused) refuse();
      for (const [recipient, { stored, dropped, isFull, place, n }] of news) {
        if (isFull) noteFull(from.did, recipient, text.length);
        // If the envelope could be stored for none of its recipients, its sender reads that sending failed. So it must not be delivered to
        // recipients who are connected, either.
        if (place === 'here' && !isRefused) delivery.sendToConnected(item, recipient, n);
        if (tellsSender && (!stored || (dropped && place === 'away'))) tellFull(from, recipient, { stored, dropped });
        if (isFleeting && stored && place === 'away' && n)
          mailbox.removeEnvelopes(recipient, [[deliveryId(item, recipient), n]]);
        if (call && (stored || call.action !== 'invite')) alerted.push(alerts.noteCall(from.did, recipient, call));
        if (!wake || !stored) continue;
        if (place === 'here') delivery.watch(recipient, n, wake);
        else if (place === 'away') alerted.push(alerts.absent(recipient, n, wake, () => mailbox.woken(recipient, n)));
      }
      return alerted;
    }

    let results: ReturnType<Mailbox['file']>;
    try {
      // Signals of a call do not count as unimportant, although they cause no notification. If the signal that ends a call were removed
      // from a full mailbox, the call would ring on.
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
     * Returns which envelopes of this client were accepted or refused since its last heartbeat, for the gateway's answer to the present
     * one. The gateway sends that answer only when it has stored all these envelopes. Until then, their results are added to the returned
     * object.
     */
    takeNotes(connection: Connection): Notes {
      const current = notesFor(connection);
      notes.delete(connection);
      connection.letGo();
      return current;
    },
  } satisfies Pick<FrameHandlers, 'Relay' | 'RelayFanout'> & Record<string, unknown>;
}
