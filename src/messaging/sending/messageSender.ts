/**
 * The one way out for everything the user says: may I post here, number it, encode it, show it, hand it over or let it wait.
 * Typing, resending, forwarding and schedules only decide what is said.
 */

import { Haptics } from '../../device/haptics';
import type { Store } from '../../foundation/app';
import { withoutDid } from '../../foundation/did';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { expireAtFromTtl } from '../../foundation/expiry';
import type { Rooms } from '../../foundation/features';
import type { ChatMessage, Contact, Did, Identity, MessageId, MessageStatus } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { messageContent } from '../../protocol/messageContent';
import {
  decodeEnvelope,
  encodeRichMessage,
  type QuotedMessage,
  type RichMessage,
} from '../../protocol/messageEnvelope';
import { findContact, findGroup, updateContact, withAnswered } from '../contactList';
import { isKnownTo } from '../contacts/isConfirmedPeer';
import { appendMessages, messagesOf, setOutgoingStatus, updateMessages } from '../conversations';
import type { MediaOutbox } from '../media/mediaOutbox';
import { sharedIdBehind } from '../messageClock';
import { type MessageName, sharedIdOf } from '../messageReducers';
import { canEdit } from '../messageRules';
import { ownRow } from '../ownRow';
import { ownReactionWord } from '../reactionWord';
import { selectNamed } from '../selectNamed';
import { isConnected, type Session } from '../session';
import { emptyComposer } from '../state';
import { endEdit, setComposer } from '../stored/drafts';
import { refusalText } from '../wording/refusal';
import type { EntryState } from './entryState';
import type { Delivery } from './leave';
import { mayPost } from './mayPost';
import { mentionCandidates, mentionedDids } from './mentions';
import type { MessageOutbox } from './messageOutbox';
import type { NetworkWatchdog } from './networkWatchdog';
import type { SendControl } from './sendControl';
import type { SendRateLimiter, SendRefusal } from './sendRateLimiter';

export type Draft = {
  /**
   * Only a text whose time has come has one: under this id it waits among the scheduled ones, until the outbox has it.
   */
  id?: MessageId;
  body: string;
  reply?: QuotedMessage | null;
  forward?: RichMessage['forward'];
  /** In the user's own words, and for this conversation: the assistant may hear it. */
  isTyped?: true;
  /** False: without a connection it fails at once instead of waiting for one. */
  waits?: false;
};
export type SendOutcome = Delivery['outcome'] | 'refused';

type Deps = {
  store: Store;
  services: {
    session: Pick<Session, 'gateway'> | null;
    messageOutbox: Pick<MessageOutbox, 'deliver' | 'deliverUploaded' | 'deliverScheduled'>;
    mediaOutbox: Pick<MediaOutbox, 'resend' | 'takeBack'>;
    sendRateLimiter: Pick<SendRateLimiter, 'canSendMessage' | 'recordSentMessage'>;
    networkWatchdog: Pick<NetworkWatchdog, 'ensureNetworkReadyForSend'>;
    peerSignals: { maybeExchangeProfile(did: Did): void };
    sendControl: SendControl;
    features: Pick<Rooms, 'outbound'>;
    toast(text: string): void;
  };
  now(): number;
  nextMessageId(): MessageId;
  stopTyping(): void;
  sendEdit(did: Did, msgId: MessageId, text: string): Promise<unknown>;
  quote(did: Did, name: Required<MessageName>): QuotedMessage;
};

type Way = { waits?: boolean; by?: keyof Deps['services']['messageOutbox']; state?: EntryState };

const REFUSAL_KEYS: Partial<Record<SendRefusal, TextKey>> = {
  duplicate_blocked: 'sendErr.duplicateBlocked',
  outbox_saturated: 'sendErr.outboxSaturated',
};

export function createMessageSender(deps: Deps) {
  const { store, services, now, nextMessageId } = deps;

  /** The error line belongs to the open thread: a late failure in another one shows at its message. */
  function showError(did: Did, text: string | null) {
    if (store.get().activeContactDid === did) store.set('sendError', text);
  }

  function refuse(did: Did, text: string, toast = true) {
    if (toast || store.get().activeContactDid !== did) services.toast(text);
    showError(did, text);
  }

  function find(did: Did): { me: Identity; thread: Contact } | null {
    const { myIdentity: me, contacts } = store.get();
    const thread = findContact(contacts, did);
    return me && thread && services.session ? { me, thread } : null;
  }

  const refusalIn = ({ me, thread }: { me: Identity; thread: Contact }) =>
    mayPost(thread, store.get().groups, me.did, now());

  /** Null, with the reason shown, where nothing may be written. Writing brings a chat back from the archive. */
  function openFor(did: Did): { me: Identity; thread: Contact } | null {
    const found = find(did);
    if (!found) return null;
    const refusal = refusalIn(found);
    if (refusal) {
      refuse(did, refusalText(refusal, now()), refusal.toast);
      return null;
    }
    store.set('contacts', (all) =>
      updateContact(all, did, (contact) => (contact.archived ? { ...contact, archived: false } : contact)),
    );
    return found;
  }

  const othersIn = (thread: Contact, me: Identity): Did[] =>
    withoutDid(thread.memberDids ?? findGroup(store.get().groups, thread.did)?.members, me.did);

  /** As if it left when it was given its id. The time begins anew when it does. */
  const expiryIn = (thread: Contact, id: MessageId) =>
    thread.isAi ? undefined : expireAtFromTtl(thread.expireAfterSec, id);

  function newId(did: Did): MessageId {
    const taken = new Set(messagesOf(store.get().conversations, did).map((message) => message.id));
    let id = nextMessageId();
    while (taken.has(id)) id = nextMessageId();
    return id;
  }

  /** A scheduled text that could not be handed over at first stands there already. */
  function sharedIdFor(did: Did, id: MessageId): MessageId {
    const own = messagesOf(store.get().conversations, did).filter(({ isSelf, isSystem }) => isSelf && !isSystem);
    const there = own.find((message) => message.id === id);
    return there ? sharedIdOf(there) : sharedIdBehind(Math.max(0, ...own.map(sharedIdOf)), id);
  }

  function compose(
    me: Identity,
    thread: Contact,
    { id = newId(thread.did), body, reply, forward }: Draft,
  ): ChatMessage {
    const expireAt = expiryIn(thread, id);
    const mentions = thread.isGroup
      ? mentionedDids(body, mentionCandidates(othersIn(thread, me), me.did, selectNamed(store.get())))
      : undefined;
    const envelope = { body, id: sharedIdFor(thread.did, id), reply: reply ?? undefined, mentions, forward, expireAt };
    return ownRow(me, id, encodeRichMessage(envelope));
  }

  /** Gives a row that stands there already its text anew. */
  function restate(did: Did, row: ChatMessage, change: Pick<RichMessage, 'expireAt'> & Partial<RichMessage>): string {
    const text = encodeRichMessage({ ...decodeEnvelope(row.text), ...change });
    store.set('conversations', (all) =>
      updateMessages(all, did, (messages) =>
        messages.map((message) => (message.id === row.id ? { ...message, text, expireAt: change.expireAt } : message)),
      ),
    );
    return text;
  }

  function setStatus(did: Did, id: MessageId, status: MessageStatus) {
    store.set('conversations', (all) => setOutgoingStatus(all, did, id, status));
  }

  async function deliver(
    thread: Contact,
    { id, text }: Pick<ChatMessage, 'id' | 'text'>,
    { waits = true, by = 'deliver', state }: Way = {},
  ): Promise<Delivery> {
    const { session, networkWatchdog, messageOutbox } = services;
    const hand = messageOutbox[by];
    const [did, isReady] = [thread.did, isConnected(store.get(), session)];
    if (thread.isAi) {
      setStatus(did, id, 'sent');
      return { outcome: 'sent' };
    }
    if (session && !isReady) void networkWatchdog.ensureNetworkReadyForSend(session.gateway);
    if (!isReady && !waits && !thread.isChannel) {
      setStatus(did, id, 'failed');
      return { outcome: 'failed' };
    }
    const isGroup = thread.isGroup === true;
    const delivery = await hand({ id, conversationId: did, isGroup, text, state });
    if (isGroup || delivery.outcome === 'sent') services.features.outbound.ownDevices?.(did, text);
    return delivery;
  }

  function show(thread: Contact, message: ChatMessage) {
    const { did, isGroup, unconfirmed, unanswered } = thread;
    const isFirst = !isGroup && (unconfirmed || unanswered) && !isKnownTo(store.get(), did);
    store.set('contacts', (all) =>
      updateContact(withAnswered(all, did), did, (contact) =>
        Boolean(contact.unanswered) === Boolean(isFirst) ? contact : { ...contact, unanswered: isFirst || undefined },
      ),
    );
    store.set('conversations', (all) => appendMessages(all, thread.did, message));
  }

  /** Shows the message at once and sees it off. */
  async function post(me: Identity, thread: Contact, draft: Draft): Promise<Delivery> {
    const message = compose(me, thread, draft);
    show(thread, message);
    const by = draft.id === undefined ? 'deliver' : 'deliverScheduled';
    const delivering = deliver(thread, message, { waits: draft.waits, by });
    if (draft.isTyped) services.features.outbound.assistant?.hear(thread, message, delivering);
    const delivery = await delivering;
    // A stranger had no name here, and may give it now.
    if (thread.unconfirmed) services.peerSignals.maybeExchangeProfile(thread.did);
    if (delivery.error) showError(thread.did, errorMessageFor(delivery.error, 'sendErr.encryptFail'));
    return delivery;
  }

  /** The draft from before comes back, and with it the text of an edit that comes too late: nothing typed is lost. */
  function finishEdit(did: Did, { id }: ChatMessage) {
    const { composer, conversations } = store.get();
    const text = composer.text.trim();
    const message = messagesOf(conversations, did).find((one) => one.id === id);
    const isLate = text !== '' && !(message && canEdit(message, now()));
    endEdit(store, isLate ? 'keep' : 'done');
    if (isLate) refuse(did, translate('toast.editTooOld'));
    else if (text) void deps.sendEdit(did, id, text);
  }

  /** The composer's answer to a message goes with the next one that is sent there. */
  function takeReply(did: Did): QuotedMessage | null {
    const { composer } = store.get();
    if (composer.did !== did || !composer.replyTo) return null;
    setComposer(store, { ...composer, replyTo: null });
    return deps.quote(did, composer.replyTo);
  }

  /** False, with the reason shown, for somebody who writes too fast, or the same twice. */
  function keepsPace(did: Did, body: string): boolean {
    const check = services.sendRateLimiter.canSendMessage(did, body, store.get().pendingOutboundCount, now());
    if (check.allowed) {
      services.sendRateLimiter.recordSentMessage(did, body, now());
      return true;
    }
    const why = translate(REFUSAL_KEYS[check.reason] ?? 'sendErr.rateLimited');
    refuse(did, why);
    // After the pause it is no longer true.
    setTimeout(() => store.set('sendError', (now) => (now === why ? null : now)), check.retryAfterMs);
    return false;
  }

  return {
    refuse,

    /** Whether the user may attach something there; if not, the user was told why. */
    mayAttach(did: Did): boolean {
      const isAi = findContact(store.get().contacts, did)?.isAi;
      if (isAi) refuse(did, translate('sendErr.aiNoAttach'));
      if (isAi || !openFor(did)) return false;
      showError(did, null);
      return true;
    },

    /** Why nothing may be written there right now. */
    whyNot(did: Did): string | undefined {
      const found = find(did);
      const refusal = found && refusalIn(found);
      return refusal ? refusalText(refusal, now()) : undefined;
    },

    /**
     * Begins an attachment: its row stands at once, and its body comes by `complete` when the gateway has the file.
     * Until then the row does not expire, however long that takes. What `stays` for the user's word may stand anywhere.
     */
    begin(did: Did, bodyOf: (id: MessageId) => string, stays = false): ChatMessage | null {
      const open = stays ? find(did) : openFor(did);
      if (!open) return null;
      const id = newId(did);
      const text = encodeRichMessage({
        body: bodyOf(id),
        id: sharedIdFor(did, id),
        reply: takeReply(did) ?? undefined,
      });
      const message = ownRow(open.me, id, text);
      show(open.thread, message);
      return message;
    },

    /** Who is in a group counts now, and the time of a disappearing message begins. */
    async complete(did: Did, id: MessageId, body: string): Promise<void> {
      const { myIdentity: me, contacts, conversations } = store.get();
      const thread = findContact(contacts, did);
      const row = messagesOf(conversations, did).find((message) => message.id === id);
      if (!me || !thread || !row) return;
      // Unsent in the moment before its upload was stored.
      if (row.recalled) return void (await services.mediaOutbox.takeBack(id));
      const text = restate(did, row, { body, expireAt: expiryIn(thread, id) });
      await deliver(thread, { id, text }, { by: 'deliverUploaded' });
    },

    /** Sends whatever is not typed into the composer. Rules, numbering and waiting are the same. */
    async send(did: Did, draft: Draft): Promise<SendOutcome> {
      const open = openFor(did);
      return open ? (await post(open.me, open.thread, draft)).outcome : 'refused';
    },

    /** What one tap sends, such as a place. The pace is that of typed texts. */
    async share(did: Did, body: string): Promise<void> {
      const open = openFor(did);
      if (open && keepsPace(did, body)) await post(open.me, open.thread, { body, reply: takeReply(did) });
    },

    /** Sends the composer's text, or a given one to the open thread, which leaves the composer as it is. */
    async handleSend(given?: string): Promise<void> {
      const { activeContactDid: did, composer } = store.get();
      const open = openFor(did);
      if (!open) return;
      const { me, thread } = open;
      const isComposed = given === undefined;
      if (isComposed && composer.did !== did) return;
      deps.stopTyping();
      if (isComposed && composer.editing) return finishEdit(did, composer.editing);

      const body = given ?? composer.text;
      if (!body.trim()) return;
      if (!thread.isAi && !keepsPace(did, body)) return;
      Haptics.trigger('light');
      showError(did, null);
      const replyTo = composer.did === did ? composer.replyTo : null;
      const reply = replyTo && deps.quote(did, replyTo);
      if (isComposed) setComposer(store, { ...emptyComposer, did });
      else if (reply) setComposer(store, { ...composer, replyTo: null });

      const { outcome } = await post(me, thread, { body, reply, isTyped: true });
      // What could not be sent is written again, to the same message.
      const { composer: after } = store.get();
      if (outcome === 'failed' && replyTo && after.did === did && !after.replyTo && !after.editing)
        setComposer(store, { ...after, replyTo });
    },

    /** Only a failed message of the user's own; the peer sees it as the one that it was. */
    async handleResend(message: ChatMessage): Promise<void> {
      const did = store.get().activeContactDid;
      if (!message.isSelf || message.status !== 'failed') return;
      const open = openFor(did);
      if (!open || open.thread.isAi) return;
      showError(did, null);
      if (messageContent(message).pendingMedia) {
        const problem = await services.mediaOutbox.resend(did, message.id).then(
          (isThere) => !isThere && translate('media.loadFail'),
          (error) => errorMessageFor(error, 'sendErr.resendGenericFail'),
        );
        if (problem) refuse(did, problem);
        return;
      }
      setStatus(did, message.id, 'sending');
      Haptics.trigger('light');

      const { id, claimedId, expireAt } = message;
      // What somebody may have is not changed any more when it leaves.
      const from = claimedId === undefined ? id : now();
      // Where the timer is off by now, its time is as long as it was.
      const anew = expireAt && (expiryIn(open.thread, from) ?? from + expireAt - id);
      const text = anew ? restate(did, message, { expireAt: anew }) : message.text;
      // Its reader may have it from another device.
      const state = claimedId === undefined ? undefined : ({ name: 'owed' } as const);
      const { outcome, error } = await deliver(open.thread, { id, text }, { state });
      if (error) showError(did, errorMessageFor(error, 'sendErr.resendGenericFail'));
      // Others have dropped it if it came before the text.
      const reaction = ownReactionWord(did, message, open.me.did);
      if (reaction && outcome !== 'failed') await services.sendControl(did, reaction);
    },
  };
}

export type MessageSender = ReturnType<typeof createMessageSender>;

declare module '../../foundation/app' {
  interface Services {
    messageSender: MessageSender;
  }
}
