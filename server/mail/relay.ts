/** Checks envelopes, files them and says what became of them. */
import { type Fields, readFields, readText } from '../../src/foundation/readers';
import type { Did } from '../../src/foundation/records';
import type { RelayEnvelope } from '../../src/gateway/wire';
import type { Alerts } from '../alerts';
import { wasDoubted } from '../clock';
import { BYTES_AS_A_FRAME, type Connection, type FrameHandlers } from '../connection';
import { personDid } from '../credentials';
import { createQuota } from '../rates';
import type { Refusals } from '../refusals';
import type { Sources } from '../sources';
import type { Delivery } from './delivery';
import { type Call, deliveryId, type Filed, type FiledNow, letterKey, type Mailbox, type Wake } from './mailbox';

const KINDS: Record<RelayEnvelope['type'], true> = {
  MESSAGE: true,
  PREKEY_MESSAGE: true,
  SESSION_RESET: true,
  GROUP_FANOUT: true,
  FRIEND_REQUEST: true,
};
/** A group has up to 200 members, and a list that waited on the client comes whole. */
const MOST_RECIPIENTS = 250;
/** So many are as much work as another frame. */
const RECIPIENTS_AS_A_FRAME = 10;
/** A letter that only came once more gives back this share of its frame. */
const REPEAT_GIVES_BACK = 0.9;
/** A late invitation still becomes the line about a missed call; other signals of a call mean nothing later. */
const INVITE_KEPT_MS = 7 * 60_000;
const SIGNAL_KEPT_MS = 60_000;
/** Whoever loses their line at that moment still gets it. For people who are away it is not kept at all. */
const FLEETING_KEPT_MS = 10_000;
/** Named in one answer; clients ask many times before that. */
const MOST_NAMED = 10_000;
/** What they take in memory is counted for so many together. */
const NAMED_AT_ONCE = 100;
const NAMED_BYTES = 500;
const RETRY_MS = 3_600_000;
/**
 * One sender hears of so many full mailboxes in a minute. Letters to people who were only made up would otherwise fill
 * the memory with notes of whom it was said.
 */
const MOST_FULL_NOTICES = 100;
/**
 * Letters from one address that found a full mailbox within a minute, long ones counted as several. More are a flood, and the log names the
 * address.
 */
const MOST_INTO_FULL = 100;
/** What is noted of a letter besides itself. */
const MOST_GROUP_ID = 100;
const MOST_CALL_ID = 100;
const MOST_CALL_ACTION = 20;

type Deps = {
  mailbox: Mailbox;
  delivery: Delivery;
  alerts: Alerts;
  noteRefusal: Refusals;
  sources: Pick<Sources, 'addressOf'>;
  now(): number;
  report(event: string, error: unknown): void;
};

/** The plain fields by which the sender marks a call. */
function callOf(envelope: Fields): Call | undefined {
  const [id, action] = [readText(envelope.call_id, MOST_CALL_ID), readText(envelope.call_action, MOST_CALL_ACTION)];
  if (envelope.kind !== 'call' || id === undefined || action === undefined) return undefined;
  return { id, action, mode: envelope.mode === 'video' ? 'video' : 'audio' };
}

/** No more is read of a flood than the gateway can do something about. */
const allOf = (alerted: Promise<void>[]) => (alerted.length ? Promise.all(alerted).then(() => {}) : undefined);

/** What the next answer to a connection has to say. */
type Notes = {
  /** Ids of the envelopes that nobody will get, since the last answer. */
  refused?: string[];
  /** When envelopes were taken that somebody reads, also if they came once more. */
  taken?: [id: string, takenAt: number][];
};

export function createRelay({ mailbox, delivery, alerts, noteRefusal, sources, now, report }: Deps) {
  const fullNotices = createQuota(1, 60_000, now);
  const noticesTo = createQuota(MOST_FULL_NOTICES, 60_000, now);
  const intoFull = createQuota(MOST_INTO_FULL, 60_000, now);
  const failures = createQuota(1, RETRY_MS, now);
  const notes = new WeakMap<Connection, Notes>();

  function notesFor(connection: Connection): Notes {
    let current = notes.get(connection);
    if (!current) {
      current = {};
      notes.set(connection, current);
    }
    return current;
  }

  function name<T>(from: Connection, list: T[], entry: T) {
    if (list.length >= MOST_NAMED) return;
    list.push(entry);
    if (list.length % NAMED_AT_ONCE === 0) from.hold(NAMED_AT_ONCE * NAMED_BYTES);
  }

  function noteFull(sender: Did, recipient: Did, bytes: number) {
    const settings = 'HALVEX_MAILBOX_COUNT, HALVEX_MAILBOX_MB';
    noteRefusal(recipient, 'has a full mailbox: nobody can write there', settings);
    const address = sources.addressOf(sender);
    for (let frames = 0; frames <= bytes / BYTES_AS_A_FRAME; frames++) intoFull.add(address);
    if (intoFull.isSpent(address))
      noteRefusal(address || 'somebody whose address no proxy names', 'floods full mailboxes', settings);
  }

  /** That something was refused its sender sees anyway. That something had to go says that the recipient is away. */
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
    // Those of now, since its answer may come behind the next heartbeat.
    const named = notesFor(from);
    const refuse = () => {
      if (typeof id !== 'string') return;
      named.refused ??= [];
      name(from, named.refused, id);
    };
    if (!(typeof envelope.type === 'string' && Object.hasOwn(KINDS, envelope.type))) return refuse();
    // Friend requests are not encrypted: this is what keeps them from being forged.
    if (envelope.sender_did !== from.did && personDid(envelope.sender_did) !== from.did) return refuse();
    const keyOwner = readFields(envelope.sk)?.sender_did;
    if (keyOwner !== undefined && personDid(keyOwner) !== from.did) return refuse();
    const listed = recipientsOf(envelope);
    if (listed.length > MOST_RECIPIENTS) return refuse();
    const dids = listed.map(personDid);
    const recipients = (single ? dids : [...new Set(dids)]).filter(
      (did) => did !== undefined && (single || did !== from.did),
    );
    if (single && !recipients.length) return refuse();

    const quiet = envelope.notify === false || data.notify === false;
    // Keys, invitations, and what changes former texts: without them others are of no use, or say what nobody says any more.
    const isService = envelope.service === true;
    // Each member of a group is called by a letter of their own.
    const call = single ? callOf(envelope) : undefined;
    const isFleeting = quiet && !call && envelope.fleeting === true;
    const callKeptMs = call && (call.action === 'invite' ? INVITE_KEPT_MS : SIGNAL_KEPT_MS);
    // Nobody is told about single members of a group. A call does not reach people later, as a message does.
    const tellsSender = single && !isService && !call;
    const keptMs = isFleeting ? FLEETING_KEPT_MS : callKeptMs;
    const text = envelopeText ?? JSON.stringify(envelope);
    const wake: Wake | undefined = quiet
      ? undefined
      : {
          sender: from.did,
          // Texts to a group name it, and so do invitations.
          group: readText(envelope.group_id, MOST_GROUP_ID),
          call,
          tellSender: tellsSender,
          isRequest: envelope.type === 'FRIEND_REQUEST' || undefined,
        };
    const letter = mailbox.letter(letterKey(from.did, envelope.id, text), text, keptMs, wake);
    letter.isService = isService;
    letter.isFleeting = isFleeting;

    const costFor = (readers: number) =>
      Math.max(0, readers - 1) * (1 / RECIPIENTS_AS_A_FRAME + text.length / BYTES_AS_A_FRAME);
    const spent = recipients.length > 1 ? from.spend(costFor(recipients.length)) : 0;

    function fail(error: unknown) {
      report('a message could not be filed', error);
      // Without a receipt the app sends it again on its next connection. What fails there, too, would come for ever.
      if (failures.take(letter.key)) from.cut();
      else refuse();
    }

    /** What it answers resolves when people who are away are being woken. */
    function finish(results: [Did, Filed][]): Promise<void>[] {
      const alerted: Promise<void>[] = [];
      // After a lost connection a client sends its whole queue again. What is here already must not use up its pace, or a
      // long queue would never get further than this.
      const news = results.filter((result): result is [Did, FiledNow] => 'stored' in result[1]);
      // Its sender shows it where its readers do.
      const [, first] = results[0] ?? [];
      const takenAt = first && 'takenAt' in first ? first.takenAt : letter.acceptedAt;
      if ((!quiet || isService) && first && !wasDoubted(takenAt) && typeof id === 'string') {
        named.taken ??= [];
        name(from, named.taken, [id, takenAt]);
      }
      // More than was taken would let a flood go on for ever.
      const left = Math.max(0, spent - costFor(news.length)) + (news.length ? 0 : REPEAT_GIVES_BACK);
      if (left) from.giveBack(left);
      const isRefused = news.length > 0 && news.length === results.length && !news.some(([, { stored }]) => stored);
      if (isRefused) refuse();
      for (const [recipient, { stored, dropped, isFull, place, n }] of news) {
        if (isFull) noteFull(from.did, recipient, text.length);
        // What its sender sees as failed must not be read all the same.
        if (place === 'here' && !isRefused) delivery.deliver(letter, recipient, n);
        if (tellsSender && (!stored || (dropped && place === 'away'))) tellFull(from, recipient, { stored, dropped });
        if (isFleeting && stored && place === 'away' && n)
          mailbox.settle(recipient, [[deliveryId(letter, recipient), n]]);
        if (call && (stored || call.action !== 'invite')) alerted.push(alerts.noteCall(from.did, recipient, call));
        if (!wake || !stored) continue;
        if (place === 'here') delivery.watch(recipient, n, wake);
        else if (place === 'away') alerted.push(alerts.absent(recipient, n, wake, () => mailbox.woken(recipient, n)));
      }
      return alerted;
    }

    let results: ReturnType<Mailbox['file']>;
    try {
      // Without the word that ends it, a call would ring on.
      results = mailbox.file(letter, from.did, recipients as Did[], quiet && !isService && !call);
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
    /** On all that came since the last call; complete once it has been filed. */
    takeNotes(connection: Connection): Notes {
      const current = notesFor(connection);
      notes.delete(connection);
      connection.letGo();
      return current;
    },
  } satisfies Pick<FrameHandlers, 'Relay' | 'RelayFanout'> & Record<string, unknown>;
}
