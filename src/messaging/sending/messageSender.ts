/**
 * Sends everything that the user writes: checks whether the user may write in the conversation (`writeChecks`), gives the message an id,
 * encodes and shows it, and passes it to the outbox. All messages go this way: typed, resent, forwarded and scheduled ones.
 */

import { Haptics } from '../../device/haptics';
import type { Store } from '../../foundation/app';
import { isChannelDid, withoutDid } from '../../foundation/did';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { expireAtFromTtl } from '../../foundation/expiry';
import type { ExtensionPoints } from '../../foundation/features';
import type { ChatMessage, Contact, Did, Identity, MessageId, MessageStatus } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { isFilePending, messageContent } from '../../protocol/messageContent';
import {
  decodeEnvelope,
  encodeRichMessage,
  type QuotedMessage,
  type RichMessage,
} from '../../protocol/messageEnvelope';
import { findContact, findGroup, updateContact, withAnswered } from '../contactList';
import { isKnownTo } from '../contacts/isConfirmedPeer';
import { appendMessages, messagesOf, setOutgoingStatus } from '../conversations';
import { createOwnMessage } from '../createOwnMessage';
import type { MediaOutbox } from '../media/mediaOutbox';
import { sharedIdAfter } from '../messageClock';
import { readSentIds } from '../messageGaps';
import { type MessageName, sharedIdOf } from '../messageReducers';
import { canEdit } from '../messageRules';
import { ownReactionSignal } from '../reactionSignal';
import { selectNamed } from '../selectNamed';
import { isConnected, type Session } from '../session';
import { emptyComposer } from '../state';
import { endEdit, setComposer } from '../stored/drafts';
import type { StateSaver } from '../stored/stateSaver';
import type { SendResult } from './entrySender';
import type { EntryState } from './entryState';
import { mentionCandidates, mentionedDids } from './mentions';
import type { MessageOutbox } from './messageOutbox';
import type { NetworkWatchdog } from './networkWatchdog';
import type { SendControl } from './sendControl';
import type { SendRateLimiter } from './sendRateLimiter';
import { contentFromEntry } from './waitingMessages';
import { createWriteChecks } from './writeChecks';

export type Draft = {
  /** The id that the message will have. Only set for a scheduled message whose time has come, which already has one. */
  id?: MessageId;
  body: string;
  reply?: QuotedMessage | null;
  forward?: RichMessage['forward'];
  /** Set if the user typed this message for this conversation. Only such messages are passed to the assistant. */
  isTyped?: true;
  /** If false, the message does not wait for a connection. Without one, it fails immediately. */
  waits?: false;
};
export type SendOutcome = SendResult['outcome'] | 'refused';

type Deps = {
  store: Store;
  services: {
    session: Pick<Session, 'gateway'> | null;
    messageOutbox: Pick<MessageOutbox, 'sendNew' | 'sendUploaded' | 'sendScheduled'>;
    mediaOutbox: Pick<MediaOutbox, 'resend' | 'takeBack'>;
    stateSaver: Pick<StateSaver, 'changeMessages'>;
    sendRateLimiter: Pick<SendRateLimiter, 'canSendMessage' | 'recordSentMessage'>;
    networkWatchdog: Pick<NetworkWatchdog, 'ensureNetworkReadyForSend'>;
    peerSignals: { maybeExchangeProfile(did: Did): void };
    sendControl: SendControl;
    features: Pick<ExtensionPoints, 'outbound'>;
    toast(text: string): void;
  };
  now(): number;
  nextMessageId(): MessageId;
  stopTyping(): void;
  sendEdit(did: Did, msgId: MessageId, text: string): Promise<unknown>;
  quote(did: Did, name: Required<MessageName>): QuotedMessage;
};

type SendOptions = { waits?: boolean; send?: MessageOutbox['sendNew']; state?: EntryState };

export function createMessageSender(deps: Deps) {
  const { store, services, now, nextMessageId } = deps;
  const { showError, refuse, find, openFor, passesRateLimit, mayAttach, whyNot } = createWriteChecks(deps);

  const othersIn = (thread: Contact, me: Identity): Did[] =>
    withoutDid(thread.memberDids ?? findGroup(store.get().groups, thread.did)?.members, me.did);

  /**
   * When a disappearing message expires, if it is sent as soon as it is written. `id` is the time of writing. If it is sent later, the
   * outbox sets a new time.
   */
  const expiryIn = (thread: Contact, id: MessageId) =>
    thread.isAi ? undefined : expireAtFromTtl(thread.expireAfterSec, id);

  function newId(did: Did): MessageId {
    const taken = new Set(messagesOf(store.get().conversations, did).map((message) => message.id));
    let id = nextMessageId();
    while (taken.has(id)) id = nextMessageId();
    return id;
  }

  /**
   * The latest id by which readers know one of these messages of the user. The user may have deleted the latest message, so this also looks
   * at the list of what was sent.
   */
  const lastSharedId = (did: Did, own: readonly ChatMessage[]): MessageId =>
    Math.max(0, ...readSentIds(did), ...own.map(sharedIdOf));

  /**
   * Returns the id by which readers will know the message. If a scheduled message is already in its conversation, because an earlier
   * attempt to send it failed, it keeps the id that it has there.
   */
  function sharedIdFor(did: Did, id: MessageId): MessageId {
    const own = messagesOf(store.get().conversations, did).filter(({ isSelf, isSystem }) => isSelf && !isSystem);
    const there = own.find((message) => message.id === id);
    return there ? sharedIdOf(there) : sharedIdAfter(lastSharedId(did, own), id);
  }

  /**
   * The id by which readers will know a message whose file was just uploaded. If later messages were sent during the upload, this is a new
   * id, because a receipt for them covers all lower ones. But if the user has already reacted or replied to the message, its id stays,
   * because the reaction or reply contains it. The user's own notes have no readers.
   */
  function sharedIdAfterUpload(did: Did, row: ChatMessage): MessageId {
    const id = sharedIdOf(row);
    const others = messagesOf(store.get().conversations, did).filter((one) => one.isSelf && one !== row);
    const sent = others.filter((one) => !one.isSystem && !isFilePending(one));
    const isOvertaken = lastSharedId(did, sent) > id;
    const isNamed = row.reactions?.length || others.some((one) => messageContent(one).reply?.id === id);
    return isOvertaken && !isNamed && !isChannelDid(did) ? sharedIdFor(did, newId(did)) : id;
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
    return createOwnMessage(me, id, encodeRichMessage(envelope));
  }

  /**
   * Changes a message that is already shown in its conversation, in all tabs. Returns its new content in the form in which it is sent. If
   * the message has a new id, the leading tab has to know it before the first receipt arrives, and every tab needs it for reactions.
   */
  function updateShown(
    did: Did,
    { id, text: former }: ChatMessage,
    change: Pick<RichMessage, 'expireAt'> & Partial<RichMessage>,
  ): string {
    const text = encodeRichMessage({ ...decodeEnvelope(former), ...change });
    services.stateSaver.changeMessages([{ did, id, to: contentFromEntry({ id, text }) }]);
    return text;
  }

  function setStatus(did: Did, id: MessageId, status: MessageStatus) {
    store.set('conversations', (all) => setOutgoingStatus(all, did, id, status));
  }

  async function passToOutbox(
    thread: Contact,
    { id, text }: Pick<ChatMessage, 'id' | 'text'>,
    { waits = true, send = services.messageOutbox.sendNew, state }: SendOptions = {},
  ): Promise<SendResult> {
    const { session, networkWatchdog } = services;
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
    const result = await send({ id, conversationId: did, isGroup, text, state });
    if (isGroup || result.outcome === 'sent') services.features.outbound.ownDevices?.(did, text);
    return result;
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

  /** Shows the message immediately and sends it. */
  async function post(me: Identity, thread: Contact, draft: Draft): Promise<SendResult> {
    const message = compose(me, thread, draft);
    show(thread, message);
    const { messageOutbox } = services;
    const send = draft.id === undefined ? messageOutbox.sendNew : messageOutbox.sendScheduled;
    const sending = passToOutbox(thread, message, { waits: draft.waits, send });
    if (draft.isTyped) services.features.outbound.assistant?.hear(thread, message, sending);
    const result = await sending;
    // By writing to a stranger, the user agrees that both apps exchange names.
    if (thread.unconfirmed) services.peerSignals.maybeExchangeProfile(thread.did);
    if (result.error) showError(thread.did, errorMessageFor(result.error, 'sendErr.encryptFail'));
    return result;
  }

  /**
   * Ends the editing of a message: sends the edit, and puts the earlier draft back into the composer. If it is too late for an edit, adds
   * the typed text to that draft, so that it is not lost.
   */
  function finishEdit(did: Did, { id }: ChatMessage) {
    const { composer, conversations } = store.get();
    const text = composer.text.trim();
    const message = messagesOf(conversations, did).find((one) => one.id === id);
    const isLate = text !== '' && !(message && canEdit(message, now()));
    endEdit(store, isLate ? 'keep' : 'done');
    if (isLate) refuse(did, translate('toast.editTooOld'));
    else if (text) void deps.sendEdit(did, id, text);
  }

  /**
   * If the user has chosen a message to reply to in this conversation, returns its quote for the next message, and removes it from the
   * composer.
   */
  function takeReply(did: Did): QuotedMessage | null {
    const { composer } = store.get();
    if (composer.did !== did || !composer.replyTo) return null;
    setComposer(store, { ...composer, replyTo: null });
    return deps.quote(did, composer.replyTo);
  }

  return {
    refuse,
    mayAttach,
    whyNot,

    /**
     * Shows a message with an attachment before its file is uploaded. `complete` sends it afterwards. Until then, a disappearing message
     * does not expire. `waitsForUser`: the message is not sent before the user says so, so it is not checked yet whether the user may
     * write there.
     */
    begin(did: Did, bodyOf: (id: MessageId) => string, waitsForUser = false): ChatMessage | null {
      const open = waitsForUser ? find(did) : openFor(did);
      if (!open) return null;
      const id = newId(did);
      const text = encodeRichMessage({
        body: bodyOf(id),
        id: sharedIdFor(did, id),
        reply: takeReply(did) ?? undefined,
      });
      const message = createOwnMessage(open.me, id, text);
      show(open.thread, message);
      return message;
    },

    /** Sends a message whose file was uploaded. If it is a disappearing message, its time begins now. */
    async complete(did: Did, id: MessageId, body: string): Promise<void> {
      const { myIdentity: me, contacts, conversations } = store.get();
      const thread = findContact(contacts, did);
      const row = messagesOf(conversations, did).find((message) => message.id === id);
      if (!me || !thread || !row) return;
      // The user has unsent the message while its file was being uploaded.
      if (row.recalled) return void (await services.mediaOutbox.takeBack(id));
      const text = updateShown(did, row, { body, id: sharedIdAfterUpload(did, row), expireAt: expiryIn(thread, id) });
      await passToOutbox(thread, { id, text }, { send: services.messageOutbox.sendUploaded });
    },

    /** Sends a message that was not typed into the composer, such as a forwarded one. */
    async send(did: Did, draft: Draft): Promise<SendOutcome> {
      const open = openFor(did);
      return open ? (await post(open.me, open.thread, draft)).outcome : 'refused';
    },

    /** Sends what the user shares with one tap, such as a place. This counts towards the same rate limit as typed messages. */
    async share(did: Did, body: string): Promise<void> {
      const open = openFor(did);
      if (open && passesRateLimit(did, body)) await post(open.me, open.thread, { body, reply: takeReply(did) });
    },

    /**
     * Sends the text in the composer. If a text is `given`, sends that to the open conversation instead, and leaves the text in the
     * composer.
     */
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
      if (!thread.isAi && !passesRateLimit(did, body)) return;
      Haptics.trigger('light');
      showError(did, null);
      const replyTo = composer.did === did ? composer.replyTo : null;
      const reply = replyTo && deps.quote(did, replyTo);
      if (isComposed) setComposer(store, { ...emptyComposer, did });
      else if (reply) setComposer(store, { ...composer, replyTo: null });

      const { outcome } = await post(me, thread, { body, reply, isTyped: true });
      // If a reply could not be sent, choose the same message to reply to again.
      const { composer: after } = store.get();
      if (outcome === 'failed' && replyTo && after.did === did && !after.replyTo && !after.editing)
        setComposer(store, { ...after, replyTo });
    },

    /** Sends a failed message of the user again, under the same id. */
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

      const { id, mayHaveLeft, expireAt } = message;
      // If another device may already have sent the message, the outbox does not change it, so set its new expiry here.
      const from = mayHaveLeft ? now() : id;
      // If the timer for disappearing messages is off by now, the message still disappears after the time that was set when it was written.
      const newExpiry = expireAt && (expiryIn(open.thread, from) ?? from + expireAt - id);
      const text = newExpiry ? updateShown(did, message, { expireAt: newExpiry }) : message.text;
      // In the state "owed", the message may have reached its reader already.
      const state = mayHaveLeft ? ({ name: 'owed' } as const) : undefined;
      const { outcome, error } = await passToOutbox(open.thread, { id, text }, { state });
      if (error) showError(did, errorMessageFor(error, 'sendErr.resendGenericFail'));
      // Readers drop a reaction to a message that they do not have, so the user's own reaction is sent again.
      const reaction = ownReactionSignal(did, message, open.me.did);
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
