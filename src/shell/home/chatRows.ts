/** Computes the rows of the chat list. If nothing in a chat has changed, its row is the same object, so it is not drawn again. */

import type { AppState } from '../../foundation/app';
import { shorten } from '../../foundation/characters';
import { channelCreatedAt, didShortCode, includesDid, isAgentDid, normalizeDid } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import type { ChatMessage, Contact, Did, FriendRequest, Identity } from '../../foundation/records';
import { type Locale, translate } from '../../foundation/translate';
import { whyNotJoined } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { shownAt } from '../../messaging/messageOrder';
import { selectNamed } from '../../messaging/selectNamed';
import {
  type MentionCandidate,
  mentionCandidates,
  mentionsEveryone,
  mentionsIn,
} from '../../messaging/sending/mentions';
import type { Reader } from '../../messaging/wording/groupSystemText';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import { stateOfRequest } from '../../messaging/wording/stateOfRequest';
import { systemMessageText } from '../../messaging/wording/systemMessageText';
import { chatListTimeLabel } from '../../messaging/wording/timeLabels';
import { messageContent } from '../../protocol/messageContent';
import { isSilentStranger } from './friends';

const MAX_MESSAGE_PREVIEW_LENGTH_IN_CHAT_LIST = 42;

export type ChatRowModel = {
  contact: Contact;
  preview: string;
  isDraft: boolean;
  /** Who is mentioned in unread messages of a group: the user or everybody. */
  unreadMention: 'me' | 'all' | null;
  time: string;
  unread: number;
  /**
   * The time by which the list of chats is sorted: that of the last message, or else that of the friend request or of the channel's
   * creation.
   */
  sortKey: number;
};

export type ChatListState = Pick<
  AppState,
  | 'contacts'
  | 'nicknames'
  | 'groups'
  | 'conversations'
  | 'unreadByDid'
  | 'drafts'
  | 'scheduledMessages'
  | 'friendReqs'
  | 'blockedPeers'
  | 'myIdentity'
  | 'devicesOnline'
>;

const cut = (text: string) => shorten(text, MAX_MESSAGE_PREVIEW_LENGTH_IN_CHAT_LIST);

/**
 * Whether a chat can show this message as its preview. Signals about which the user is told nothing do not count, and notices about new
 * keys only count if they need attention.
 */
function canBePreview(message: ChatMessage, reader: Reader): boolean {
  const { control } = messageContent(message);
  if (message.recalled || !control) return true;
  return control.kind === 'session_notice'
    ? control.variant === 'elsewhere' || message.needsSafetyCheck === true
    : Boolean(systemMessageText(message, reader));
}

const previewMessage = (messages: readonly ChatMessage[], reader: Reader): ChatMessage | undefined =>
  messages.findLast((message) => canBePreview(message, reader)) ?? messages.at(-1);

function previewOf(message: ChatMessage, reader: Reader, isTagged: boolean): string {
  if (message.recalled) return translate(message.isSelf ? 'chats.recalledSelf' : 'chats.recalledPeer');
  const { control, mentions, forward } = messageContent(message);
  if (control || message.isSystem) return cut(systemMessageText(message, reader) ?? translate('chats.startChat'));
  if (!message.text) return translate('chats.startChat');

  const { me, isGroup, contacts } = reader;
  const isForMe = !isTagged && includesDid(mentions, me?.did ?? '');
  const tag = isForMe ? translate('chats.mentionMe') : forward ? translate('chats.forwardTag') : '';
  const text = tag + cut(messagePreviewText(message, reader));
  const sender = message.isSelf ? translate('common.me') : senderDisplayName(message.senderDid, contacts, me);
  return isGroup || isAgentDid(message.senderDid) ? `${sender}: ${text}` : text;
}

/**
 * Who is mentioned in the unread messages. Each message lists the DIDs of mentioned people, since names differ between devices.
 * "@all" lists every member, so then the text tells whether it also mentions the user by name.
 */
function mentionIn(
  messages: readonly ChatMessage[],
  { did, nickname }: Identity,
  others: () => readonly MentionCandidate[],
): ChatRowModel['unreadMention'] {
  const me = { did, labels: [nickname.trim(), didShortCode(did).slice(0, 6)] };
  // If the message contains the user's name, this may also be the beginning of another member's longer name. Only then look up the other
  // members.
  const callsMe = (body: string) =>
    mentionsIn(body, [me]).dids.length > 0 && mentionsIn(body, [me, ...others()]).dids.includes(did);
  let found: ChatRowModel['unreadMention'] = null;
  for (const message of messages) {
    if (!message.isUnread || message.isSelf || message.isSystem || message.recalled) continue;
    const { body, mentions } = messageContent(message);
    const isForAll = mentionsEveryone(body);
    if (isForAll ? callsMe(body) : includesDid(mentions, did)) return 'me';
    if (isForAll) found = 'all';
  }
  return found;
}

type Inputs = readonly [
  messages: readonly ChatMessage[],
  unread: number,
  draft: string,
  /** The number of scheduled messages in this chat. */
  scheduled: number,
  /** The state of the user's request to join this group. */
  asked: ReturnType<typeof whyNotJoined>,
  /** The user's friend request to this person, while it waits for an answer. */
  request: FriendRequest | undefined,
  /** People whose names the preview of a group may show, such as the writer of the last message. Null for other chats. */
  people: readonly Contact[] | null,
  /** Whether another device of the user is online. That one may have messages that this device cannot read. */
  isOtherThere: boolean,
  me: Identity | null,
  locale: Locale,
  today: number,
];

/** The text below the name of a chat without messages, such as "Tap to start chatting". */
function emptyPreview(scheduled: number, request: FriendRequest | undefined): string {
  if (scheduled) return translate('scheduleSend.pendingBanner', { n: scheduled });
  return translate(request ? stateOfRequest(request) : 'chats.startChat');
}

function chatRow(contact: Contact, inputs: Inputs): ChatRowModel {
  const [messages, unread, draft, scheduled, asked, request, people, isOtherThere, me, , today] = inputs;
  const reader: Reader = { isGroup: contact.isGroup, contacts: people ?? [contact], me };
  const message = previewMessage(messages, reader);
  const others = () => mentionCandidates(contact.memberDids ?? [], me?.did ?? '', reader.contacts);
  const unreadMention = contact.isGroup && unread && me ? mentionIn(messages, me, others) : null;
  return {
    contact,
    preview: draft
      ? cut(draft)
      : asked && asked !== 'outdated' // An outdated group still shows its messages.
        ? translate(
            (
              {
                asked: 'chats.askedToJoin',
                linkOver: 'chats.linkOver',
                full: 'chats.groupFull',
                long: 'chats.groupLong',
              } as const
            )[asked],
          )
        : contact.owesTexts
          ? translate('thread.onTheirWay')
          : isOtherThere && message?.canSyncGroup
            ? translate('chats.onOtherDevice')
            : message
              ? previewOf(message, reader, unreadMention !== null)
              : emptyPreview(scheduled, request),
    isDraft: draft !== '',
    unreadMention,
    time: message ? chatListTimeLabel(shownAt(message), today) : '',
    unread,
    sortKey: message ? shownAt(message) : request?.ts || channelCreatedAt(contact.did),
  };
}

const rowCache = new WeakMap<Contact, { inputs: Inputs; row: ChatRowModel }>();

function cachedRow(contact: Contact, inputs: Inputs): ChatRowModel {
  const old = rowCache.get(contact);
  if (old?.inputs.every((input, i) => input === inputs[i])) return old.row;
  const row = chatRow(contact, inputs);
  rowCache.set(contact, { inputs, row });
  return row;
}

/** Puts pinned chats first, the latest pin on top, and sorts the others by their newest message. */
const byPinThenTime = (a: ChatRowModel, b: ChatRowModel) => {
  const [pinnedA, pinnedB] = [a, b].map(({ contact }) => (contact.pinned ? (contact.pinnedAt ?? 0) + 1 : 0)) as [
    number,
    number,
  ];
  return pinnedB - pinnedA || b.sortKey - a.sortKey;
};

const NO_MESSAGES: readonly ChatMessage[] = [];

export type ChatListView = {
  showArchived: boolean;
  /** The conversation that is open beside the list. Its draft does not appear in the list. */
  openDid?: Did;
  /** Any moment of the current day. The list of chats shows the time of messages from this day, and the day of older ones. */
  today: number;
  locale: Locale;
};

export function chatRows(
  state: ChatListState,
  { showArchived, openDid, today, locale }: ChatListView,
): readonly ChatRowModel[] {
  const {
    contacts,
    groups,
    conversations,
    unreadByDid,
    drafts,
    scheduledMessages,
    friendReqs,
    blockedPeers,
    myIdentity,
    devicesOnline,
  } = state;
  const people = selectNamed(state);
  const scheduled = new Map<Did, number>();
  for (const { conversationId } of scheduledMessages) {
    const did = normalizeDid(conversationId);
    scheduled.set(did, (scheduled.get(did) ?? 0) + 1);
  }
  const requested = new Map(friendReqs.flatMap((one) => (one.direction === 'out' ? [[one.did, one]] : [])));
  const messagesByDid = new Map(Object.entries(conversations).map(([did, all]) => [normalizeDid(did), all]));
  return contacts
    .filter(
      (contact) =>
        Boolean(contact.archived) === showArchived &&
        !isBlocked(blockedPeers, contact.did) &&
        !isSilentStranger(contact, state),
    )
    .map((contact) => {
      const did = normalizeDid(contact.did);
      return cachedRow(contact, [
        messagesByDid.get(did) ?? NO_MESSAGES,
        unreadByDid[did] ?? 0,
        did === openDid ? '' : (drafts[did]?.trim() ?? ''),
        scheduled.get(did) ?? 0,
        whyNotJoined(groups, contact),
        requested.get(did),
        contact.isGroup ? people : null,
        devicesOnline > 1,
        myIdentity,
        locale,
        today,
      ]);
    })
    .sort(byPinThenTime);
}

type Archive = Pick<AppState, 'contacts' | 'blockedPeers'>;

const archivedContacts = ({ contacts, blockedPeers }: Archive) =>
  contacts.filter((contact) => contact.archived && !contact.isAi && !isBlocked(blockedPeers, contact.did));

export const archivedCount = (state: Archive): number => archivedContacts(state).length;

/** The unread messages of all archived chats together. The number on the app's icon includes them, except those of muted chats. */
export const archivedUnread = (state: Archive & Pick<AppState, 'unreadByDid'>): number =>
  archivedContacts(state).reduce((sum, { did }) => sum + (state.unreadByDid[normalizeDid(did)] ?? 0), 0);
