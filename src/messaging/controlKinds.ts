/**
 * Every kind of signal that people's devices send each other, and what becomes of it. A new kind compiles only when its row
 * answers all questions.
 */
import type { AppState, Services, Store } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import { includesDid, isGroupDid } from '../foundation/did';
import type { ChatMessage, Did, MessageId } from '../foundation/records';
import type { PeerControl } from '../protocol/controlMessage';
import { canEditGroupInfo, groupRoleOf, isGroupMember } from '../protocol/groups/roles';
import { withinEditWindow, withinRecallWindow } from '../protocol/messageEnvelope';
import type { Arrival } from './arrival';
import { findGroup } from './contactList';
import { messagesOf, updateMessages, withinLength } from './conversations';
import { gapsWithin, lostChangesFrom, receiptKey } from './formerTexts';
import {
  applyMessageEdit,
  applyRecall,
  findMessage,
  findOwn,
  sentAtOf,
  toggleReaction,
  withoutVainNotices,
} from './messageReducers';

export type SignalSource = {
  threadDid: Did;
  actorDid: Did;
  /** Another device of this account. */
  isSelf: boolean;
  /** The row of a notice has this id: the same in all tabs. */
  rowId: MessageId;
};

export type SignalTarget = {
  store: Store;
  services: {
    peerSignals: Pick<
      Services['peerSignals'],
      | 'applyPeerReceipt'
      | 'applyPeerDelivered'
      | 'applyGapClosed'
      | 'applyPeerTyping'
      | 'applyExpireSetting'
      | 'applyPeerProfile'
    >;
  };
};

type Kind<C> = {
  /** Who may send it. What others send is dropped. */
  from: 'anybody' | 'friends' | ((control: C, arrival: Arrival, state: Readonly<AppState>) => boolean);
  /** What of it is taken from everybody all the same, also from whoever is blocked: it takes back what they once sent. */
  takesBack?(control: C): boolean;
  /** Whether it may come through a group, to all its members. */
  inGroups: boolean;
  /**
   * Without a connection: does it wait for the next one, or is it only true at the moment? "in memory": for as long as the page
   * lives, and ahead of texts. "for good": both sides would differ without it, so it is never given up, and gateways hold room for it.
   */
  waits: boolean | 'in memory' | 'for good';
  /** What it changes in a conversation, in every tab of the receiver. "feature": the tab that receives it hands it to its feature. */
  changes: 'feature' | ((control: C, source: SignalSource, target: SignalTarget) => void);
};

type Of<K> = Extract<PeerControl, { kind: K }>;
type AboutMessage = Extract<PeerControl, { msgId: MessageId }>;
type Kinds = { readonly [K in PeerControl['kind']]: Kind<Of<K>> };

/** The message that a signal speaks of. Undefined while it is not there. */
export function findTarget(
  control: AboutMessage,
  { senderDid, threadDid }: Pick<Arrival, 'senderDid' | 'threadDid'>,
  { conversations }: Pick<AppState, 'conversations'>,
): ChatMessage | undefined {
  const messages = messagesOf(conversations, threadDid);
  return control.kind === 'react' ? findMessage(messages, control) : findOwn(messages, control.msgId, senderDid);
}

/** So far may a writer's idea of the gateway's time be ahead of it. */
const MOST_CLOCKS_DIFFER_MS = 1_000;
/**
 * Each restart of its machine may have a gateway doubt its time. Without this limit, people could wait for that, and change what they wrote
 * months ago. Its clock may be wrong by days, and readers who were away meanwhile know no better time.
 */
const MOST_DOUBTED_MS = 7 * 86_400_000;

/**
 * Whether it was said soon enough after the message, by the times at which the gateway took both: writer and readers know them alike. If the
 * gateway doubted that time, the request counts as in time: its sender's app has no other time either, and both sides have to end up with
 * the same words.
 */
const whileOpen = (control: Of<'recall' | 'edit'>, arrival: Arrival, state: Readonly<AppState>) => {
  const target = findTarget(control, arrival, state);
  if (!target) return false;
  const sentAt = sentAtOf(target);
  // A time that the gateway doubts may be days ahead of the one by which people go.
  const isRecent = Math.min(arrival.relayedAt, sharedNow()) < sentAt + MOST_DOUBTED_MS;
  const takenAt = arrival.delivery.is_doubted && isRecent ? 0 : arrival.relayedAt;
  const isOpen = control.kind === 'edit' ? withinEditWindow : withinRecallWindow;
  if (isOpen(sentAt, Math.max(takenAt, sentAt))) return true;
  // It was taken in time, but for a former device or a session that was lost, and is told once more. Those of groups stay at the gateway.
  const madeAt = (control.kind === 'edit' ? control.editedAt : control.madeAt) ?? 0;
  return (
    !isGroupDid(arrival.threadDid) &&
    lostChangesFrom(arrival.senderDid, arrival.relayedAt).some((at) =>
      at ? isOpen(sentAt, at) && madeAt <= at + MOST_CLOCKS_DIFFER_MS : isRecent,
    )
  );
};

const change = (store: Store, did: Did, edit: (messages: readonly ChatMessage[]) => readonly ChatMessage[]) =>
  store.set('conversations', (all) => updateMessages(all, did, edit));

export const controlKinds = {
  receipt: {
    from({ groupId }, { senderDid }, state) {
      if (!groupId || isGroupMember(findGroup(state.groups, groupId), senderDid)) return true;
      console.warn('[InboundControl] rejecting spoofed group receipt from:', senderDid, groupId);
      return false;
    },
    inGroups: false,
    waits: false,
    changes({ upTo, groupId, missing, unseen, stretches }, { actorDid, isSelf }, { services }) {
      if (!isSelf) services.peerSignals.applyPeerReceipt(actorDid, upTo, groupId, { missing, unseen, stretches });
    },
  },
  delivered: {
    from: 'anybody',
    inGroups: false,
    waits: false,
    changes({ upTo, missing }, { actorDid, isSelf }, { services }) {
      if (!isSelf) services.peerSignals.applyPeerDelivered(actorDid, upTo, missing);
    },
  },
  gap_closed: {
    // Only about texts of theirs that are missing here.
    from: ({ gaps, groupId }, { senderDid }) => gapsWithin(receiptKey(senderDid, groupId), gaps).length > 0,
    inGroups: false,
    waits: false,
    changes({ gaps, groupId, lost }, { actorDid, isSelf, rowId }, { services }) {
      if (!isSelf) services.peerSignals.applyGapClosed(actorDid, gaps, { groupId, lost, rowId });
    },
  },
  typing: {
    from: 'anybody',
    inGroups: false,
    waits: false,
    changes({ active }, { threadDid, isSelf }, { services }) {
      if (!isSelf) services.peerSignals.applyPeerTyping(threadDid, active);
    },
  },
  react: {
    from: 'anybody',
    inGroups: true,
    waits: true,
    changes({ emoji, ...name }, { threadDid, actorDid, isSelf, rowId }, { store }) {
      const about = isSelf ? { isSelf } : { takenAt: rowId };
      change(store, threadDid, (messages) => toggleReaction(messages, name, actorDid, emoji, about));
    },
  },
  expire: {
    from(_, { senderDid, threadDid }, { groups }) {
      const group = findGroup(groups, threadDid);
      return !group || canEditGroupInfo(groupRoleOf(senderDid, group.createdBy, group.admins));
    },
    inGroups: true,
    waits: 'for good',
    changes({ ttlSec, setAt }, { threadDid, isSelf, rowId }, { services }) {
      // Nobody can have chosen it after the gateway took it.
      const chosenAt = Math.min(setAt ?? rowId, rowId);
      services.peerSignals.applyExpireSetting(threadDid, ttlSec, !isSelf, chosenAt, isSelf ? chosenAt : rowId);
    },
  },
  profile: {
    from: 'anybody',
    inGroups: false,
    waits: false,
    changes({ nickname, avatar }, { actorDid, isSelf }, { services }) {
      if (!isSelf) services.peerSignals.applyPeerProfile(actorDid, nickname, avatar);
    },
  },
  recall: {
    from: whileOpen,
    inGroups: true,
    waits: 'for good',
    changes({ msgId }, { threadDid, actorDid }, { store }) {
      change(store, threadDid, (messages) => withoutVainNotices(applyRecall(messages, msgId, actorDid)));
    },
  },
  edit: {
    from: whileOpen,
    inGroups: true,
    waits: 'for good',
    changes({ msgId, newText, editedAt }, { threadDid, actorDid, isSelf, rowId }, { store }) {
      const takenAt = isSelf ? editedAt : rowId;
      change(store, threadDid, (messages) =>
        withinLength(applyMessageEdit(messages, msgId, newText, editedAt, actorDid, takenAt)),
      );
    },
  },
  call: { from: 'anybody', inGroups: false, waits: 'in memory', changes: 'feature' },
  group_meeting: { from: 'anybody', inGroups: true, waits: 'in memory', changes: 'feature' },
  link_over: {
    // Of those whom the user has asked.
    from({ groupId, hash }, { senderDid }, { groups }) {
      const { standing, link, createdBy, admins = [] } = findGroup(groups, groupId) ?? {};
      return standing === 'asked' && link?.hash === hash && includesDid([createdBy ?? '', ...admins], senderDid);
    },
    inGroups: false,
    // What groups say to single people waits with them.
    waits: false,
    changes: 'feature',
  },
  p2p_direct: { from: 'friends', inGroups: false, waits: false, changes: 'feature' },
  moments: {
    from: 'friends',
    takesBack: (event) =>
      event.action === 'delete' || event.action === 'del_comment' || (event.action === 'like' && !event.liked),
    inGroups: false,
    waits: false,
    changes: 'feature',
  },
} satisfies Kinds;

type Table = typeof controlKinds;
/** Those that a feature takes. */
export type FeatureControl = Of<
  { [K in keyof Table]: Table[K] extends { changes: 'feature' } ? K : never }[keyof Table]
>;

/** Those that wait for a connection, across reloads too. */
export type WaitingControl = {
  [K in keyof Table]: Table[K] extends { waits: true | 'for good' } ? K : never;
}[keyof Table];

export const kindOf = (control: PeerControl) => controlKinds[control.kind] as Kind<PeerControl>;

/** The same in every tab. False for what a feature has to take. */
export function applyControl(control: PeerControl, source: SignalSource, target: SignalTarget): boolean {
  const { changes } = kindOf(control);
  if (typeof changes !== 'function') return false;
  changes(control, source, target);
  return true;
}
