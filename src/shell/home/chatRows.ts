/** The chat list as it is drawn. A conversation in which nothing happened keeps its row, object and all. */

import type { AppState } from '../../foundation/app';
import { shorten } from '../../foundation/characters';
import { channelCreatedAt, didShortCode, includesDid, isAgentDid, normalizeDid } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import type { ChatMessage, Contact, Did, FriendRequest, Identity } from '../../foundation/records';
import { type Locale, translate } from '../../foundation/translate';
import { askedToJoin } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { shownAt } from '../../messaging/messageOrder';
import { selectNamed } from '../../messaging/selectNamed';
import { callsIn, type MentionCandidate, mentionCandidates, mentionsEveryone } from '../../messaging/sending/mentions';
import type { Reader } from '../../messaging/wording/groupSystemText';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import { stateOfRequest } from '../../messaging/wording/stateOfRequest';
import { systemMessageText } from '../../messaging/wording/systemMessageText';
import { chatListTimeLabel } from '../../messaging/wording/timeLabels';
import { messageContent } from '../../protocol/messageContent';
import { isSilentStranger } from './friends';

const PREVIEW_LENGTH = 42;

export type ChatRowModel = {
  contact: Contact;
  preview: string;
  isDraft: boolean;
  /** Who was called by name in the unread messages of a group. */
  unreadMention: 'me' | 'all' | null;
  time: string;
  unread: number;
  /** When the message in the preview was sent, or the channel made. */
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

const cut = (text: string) => shorten(text, PREVIEW_LENGTH);

/** Signals between the apps say nothing, and that keys were renewed is no word of the friend's, unless it asks for a check. */
function saysSomething(message: ChatMessage, reader: Reader): boolean {
  const { control } = messageContent(message);
  if (message.recalled || !control) return true;
  return control.kind === 'session_notice'
    ? control.variant === 'elsewhere' || message.needsSafetyCheck === true
    : Boolean(systemMessageText(message, reader));
}

const previewMessage = (messages: readonly ChatMessage[], reader: Reader): ChatMessage | undefined =>
  messages.findLast((message) => saysSomething(message, reader)) ?? messages.at(-1);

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
 * The sender's device names everybody who was called, since names mean something else here. Where that is everybody, the text says whether
 * the user was called by name besides.
 */
function mentionIn(
  messages: readonly ChatMessage[],
  { did, nickname }: Identity,
  others: () => readonly MentionCandidate[],
): ChatRowModel['unreadMention'] {
  const me = { did, labels: [nickname.trim(), didShortCode(did).slice(0, 6)] };
  // Where the user's name stands, it may be the beginning of another one: only then do all members have to be looked up.
  const callsMe = (body: string) =>
    callsIn(body, [me]).dids.length > 0 && callsIn(body, [me, ...others()]).dids.includes(did);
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
  /** How many texts wait for their time. */
  scheduled: number,
  /** The user waits to be let in. */
  asked: ReturnType<typeof askedToJoin>,
  /** The user has asked them to be a friend, and waits for an answer. */
  request: FriendRequest | undefined,
  /** Everybody whom the app can name, where the row is a group's: its preview names the sender. */
  people: readonly Contact[] | null,
  /** Another device is connected, and reads what this one cannot. */
  isOtherThere: boolean,
  me: Identity | null,
  locale: Locale,
  today: number,
];

/** There is no word in it yet. */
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
      : asked && asked !== 'outdated' // Its messages still come.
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

const known = new WeakMap<Contact, { inputs: Inputs; row: ChatRowModel }>();

function knownRow(contact: Contact, inputs: Inputs): ChatRowModel {
  const old = known.get(contact);
  if (old?.inputs.every((input, i) => input === inputs[i])) return old.row;
  const row = chatRow(contact, inputs);
  known.set(contact, { inputs, row });
  return row;
}

/** Pinned ones first, the latest pin on top; then by the newest message. */
const inOrder = (a: ChatRowModel, b: ChatRowModel) => {
  const [pinnedA, pinnedB] = [a, b].map(({ contact }) => (contact.pinned ? (contact.pinnedAt ?? 0) + 1 : 0)) as [
    number,
    number,
  ];
  return pinnedB - pinnedA || b.sortKey - a.sortKey;
};

const NO_MESSAGES: readonly ChatMessage[] = [];

export type ChatListView = {
  showArchived: boolean;
  /** Stands beside the list, with what is being written there. */
  openDid?: Did;
  /** Any time of this day: yesterday's messages say so. */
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
      return knownRow(contact, [
        messagesByDid.get(did) ?? NO_MESSAGES,
        unreadByDid[did] ?? 0,
        did === openDid ? '' : (drafts[did]?.trim() ?? ''),
        scheduled.get(did) ?? 0,
        askedToJoin(groups, contact),
        requested.get(did),
        contact.isGroup ? people : null,
        devicesOnline > 1,
        myIdentity,
        locale,
        today,
      ]);
    })
    .sort(inOrder);
}

type Archive = Pick<AppState, 'contacts' | 'blockedPeers'>;

const archivedContacts = ({ contacts, blockedPeers }: Archive) =>
  contacts.filter((contact) => contact.archived && !contact.isAi && !isBlocked(blockedPeers, contact.did));

export const archivedCount = (state: Archive): number => archivedContacts(state).length;

/** Of all archived conversations together: the app's badge counts them, too. */
export const archivedUnread = (state: Archive & Pick<AppState, 'unreadByDid'>): number =>
  archivedContacts(state).reduce((sum, { did }) => sum + (state.unreadByDid[normalizeDid(did)] ?? 0), 0);
