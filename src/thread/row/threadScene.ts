/** What all message rows of the open conversation have in common. This object only changes if something that the rows show has changed. */
import { createContext, useContext, useMemo, useRef } from 'react';
import { useApp } from '../../foundation/app';
import { normalizeDid, withoutDid } from '../../foundation/did';
import { didFallbackName, displayNickname } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Contact, Did, GroupId, Identity, MediaDescriptor } from '../../foundation/records';
import type { Translate } from '../../foundation/translate';
import { findContact } from '../../messaging/contactList';
import { readOnlyReasonOf } from '../../messaging/conversationKind';
import type { MessageName } from '../../messaging/messageReducers';
import { selectNamed } from '../../messaging/selectNamed';
import { mentionNamesOf } from '../../messaging/sending/mentions';
import { type MentionRules, mentionRules } from './splitRichText';

export type ThreadScene = {
  did: Did;
  /** The person or group of this conversation. If a person is not in the list of contacts, this contact consists only of their DID. */
  contact: Contact;
  /** Whether the user can no longer write in this conversation. Reactions and mentions would then not reach anybody. */
  isClosed: boolean;
  contacts: readonly Contact[];
  me: Identity | null;
  myAvatarPhoto: MediaDescriptor | null;
  mentions: MentionRules;
  actions: RowActions;
};

/** The actions that a message row offers. */
export type RowActions = {
  react(message: ChatMessage, emoji: string): void;
  jumpTo(message: MessageName): void;
  resend(message: ChatMessage): void;
  resetSession(peerDid: Did): void;
  showSafety(did: Did): void;
  mention(name: string): void;
  reEdit(text: string): void;
  /** Asks a group's members for the keys that this device lacks. Undefined if the app runs without the feature "groups". */
  syncGroupKey?(groupId: GroupId): void;
  openReadReceipts(message: ChatMessage): void;
};

const SceneContext = createContext<ThreadScene | null>(null);
export const ThreadSceneProvider = SceneContext.Provider;

export function useThreadScene(): ThreadScene {
  const scene = useContext(SceneContext);
  if (!scene) throw new Error('used outside a message list');
  return scene;
}

const CONTACT_FIELDS_SHOWN_BESIDE_MESSAGES = [
  'did',
  'name',
  'remark',
  'avatarEmoji',
  'avatarRef',
  'isGroup',
  'isAi',
  'memberDids',
  'groupClosed',
  'removedFromGroup',
] as const satisfies (keyof Contact)[];

const looksSame = (a: readonly Contact[], b: readonly Contact[]) =>
  a.length === b.length &&
  a.every((contact, index) =>
    CONTACT_FIELDS_SHOWN_BESIDE_MESSAGES.every((field) => contact[field] === b[index]![field]),
  );

/**
 * The list of contacts for the message rows. Contacts often change, for example when the user pins or archives a chat. But this list only
 * changes if something that the rows show has changed. Otherwise the rows would be rendered again for nothing.
 */
function useShownContacts(): readonly Contact[] {
  const contacts = useApp(selectNamed);
  const shown = useRef(contacts);
  if (shown.current !== contacts && !looksSame(shown.current, contacts)) shown.current = contacts;
  return shown.current;
}

/** All names that can be mentioned after an "@" in a group. */
function mentionNames(contact: Contact, contacts: readonly Contact[], me: Identity | null, t: Translate): string[] {
  const names = withoutDid(contact.memberDids, me?.did).flatMap((did) => [
    ...mentionNamesOf(contacts, did),
    didFallbackName(did),
  ]);
  return ['所有人', 'all', 'All', ...names, me ? displayNickname(me.nickname) : t('common.me')];
}

export function useNewThreadScene(did: Did, actions: RowActions): ThreadScene {
  const t = useT();
  const contacts = useShownContacts();
  const me = useApp((state) => state.myIdentity);
  const myAvatarPhoto = useApp((state) => state.myAvatarPhoto);
  const contact = useMemo(
    () => findContact(contacts, did) ?? { did: normalizeDid(did), name: didFallbackName(did) },
    [contacts, did],
  );
  const isClosed = useApp((state) => readOnlyReasonOf(state, contact) !== null);
  return useMemo(() => {
    const names = () => (contact.isGroup ? mentionNames(contact, contacts, me, t) : []);
    const mentions = mentionRules(names, me, t('common.me'));
    return { did, contact, isClosed, contacts, me, myAvatarPhoto, mentions, actions };
  }, [did, contact, isClosed, contacts, me, myAvatarPhoto, actions, t]);
}
