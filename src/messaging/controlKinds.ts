/** All kinds of signals between people's devices: who may send each one, and what it does. */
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
import { gapsWithin, lostChangesFrom, receiptKey } from './messageGaps';
import {
  acceptedAtOf,
  applyMessageEdit,
  applyRecall,
  findMessage,
  findOwn,
  toggleReaction,
  withoutStaleOfflineNotices,
} from './messageReducers';

export type SignalSource = {
  threadDid: Did;
  actorDid: Did;
  /** True if another device of this account sent the signal. */
  isSelf: boolean;
  /** The id of the notice that some signals add to the conversation. All tabs use the same id, so that the notice shows only once. */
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
  /** Who may send this signal. If it comes from anybody else, it is ignored. */
  from: 'anybody' | 'friends' | ((control: C, arrival: Arrival, state: Readonly<AppState>) => boolean);
  /**
   * True if the signal takes back something that its sender sent earlier. Such signals are accepted from everybody, even from blocked
   * people.
   */
  takesBack?(control: C): boolean;
  /** Whether the signal may be sent to all members of a group. */
  inGroups: boolean;
  /**
   * What happens to the signal without a connection. `false`: it is discarded. `true`: it waits in the outbox. 'in memory': it waits while
   * the page is open, and is sent before messages. 'for good': it waits without a time limit, and gateways keep it even if the mailbox is
   * full, because the conversation would otherwise differ between its members.
   */
  waits: boolean | 'in memory' | 'for good';
  /**
   * How the signal changes the conversation, in every tab of the receiver. 'feature': a feature handles the signal, only in the tab that
   * receives it.
   */
  changes: 'feature' | ((control: C, source: SignalSource, target: SignalTarget) => void);
};

type Of<K> = Extract<PeerControl, { kind: K }>;
type AboutMessage = Extract<PeerControl, { msgId: MessageId }>;
type Kinds = { readonly [K in PeerControl['kind']]: Kind<Of<K>> };

/**
 * The message that a reaction, edit or unsending is about. Undefined if this device does not have it, or if somebody wants to edit or
 * unsend a message that is not their own.
 */
export function findTarget(
  control: AboutMessage,
  { senderDid, threadDid }: Pick<Arrival, 'senderDid' | 'threadDid'>,
  { conversations }: Pick<AppState, 'conversations'>,
): ChatMessage | undefined {
  const messages = messagesOf(conversations, threadDid);
  return control.kind === 'react' ? findMessage(messages, control) : findOwn(messages, control.msgId, senderDid);
}

/**
 * An edit or unsending says when its writer made it. If a lost one is sent again, that time may be at most this much later than the time at
 * which the gateway accepted it the first time, because the two clocks may differ.
 */
const MAX_WRITER_CLOCK_LEAD_IN_RESENT_EDITS_MS = 1_000;
/**
 * While the gateway doubts its own time, late edits are accepted if the message is not older than this. Without this limit, people could
 * wait for a restart of the gateway and change what they wrote months ago. The limit is a week, because the gateway's clock may be wrong by
 * days.
 */
const MAX_AGE_OF_MESSAGES_CHANGEABLE_WHILE_GATEWAY_DOUBTS_CLOCK_MS = 7 * 86_400_000;

/**
 * Whether an edit or unsending came within its time limit. Writer and readers compare the same two times: when the gateway accepted the
 * message, and when it accepted the edit or unsending. If the gateway doubted its own time, the edit or unsending is accepted, because
 * otherwise writer and readers could end up with different texts.
 */
const isChangeInTime = (control: Of<'recall' | 'edit'>, arrival: Arrival, state: Readonly<AppState>) => {
  const target = findTarget(control, arrival, state);
  if (!target) return false;
  const sentAt = acceptedAtOf(target);
  // If the gateway doubted its clock when it accepted this edit or unsending, its time of acceptance may be days ahead. So use this
  // device's present time if that is earlier.
  const isRecent =
    Math.min(arrival.relayedAt, sharedNow()) < sentAt + MAX_AGE_OF_MESSAGES_CHANGEABLE_WHILE_GATEWAY_DOUBTS_CLOCK_MS;
  const takenAt = arrival.delivery.is_doubted && isRecent ? 0 : arrival.relayedAt;
  const isOpen = control.kind === 'edit' ? withinEditWindow : withinRecallWindow;
  if (isOpen(sentAt, Math.max(takenAt, sentAt))) return true;
  // The gateway accepted this edit or unsending within the time limit, but this device could not decrypt it, because it was encrypted for a
  // former device or a lost session. So the writer's app has sent it again, and it still counts. This never happens in groups, because all
  // devices of a member can decrypt messages to the group.
  const madeAt = (control.kind === 'edit' ? control.editedAt : control.madeAt) ?? 0;
  return (
    !isGroupDid(arrival.threadDid) &&
    lostChangesFrom(arrival.senderDid, arrival.relayedAt).some((at) =>
      at ? isOpen(sentAt, at) && madeAt <= at + MAX_WRITER_CLOCK_LEAD_IN_RESENT_EDITS_MS : isRecent,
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
    // The writer's app says that it cannot send missing messages any more. Accept this only if this device really lacks messages of that
    // writer.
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
    changes({ emoji, chosenAt, ...name }, { threadDid, actorDid, isSelf }, { store }) {
      change(store, threadDid, (messages) => toggleReaction(messages, name, actorDid, emoji, { isSelf, chosenAt }));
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
      // The other person chose the disappearing timer before the gateway accepted the signal. If the signal names a later time, their clock
      // is wrong, so use the time of acceptance.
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
    from: isChangeInTime,
    inGroups: true,
    waits: 'for good',
    changes({ msgId }, { threadDid, actorDid }, { store }) {
      change(store, threadDid, (messages) => withoutStaleOfflineNotices(applyRecall(messages, msgId, actorDid)));
    },
  },
  edit: {
    from: isChangeInTime,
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
    // Only the owner and admins of a group may say that its invite link has ended, and only to a user who has asked to join by this link.
    from({ groupId, hash }, { senderDid }, { groups }) {
      const { standing, link, createdBy, admins = [] } = findGroup(groups, groupId) ?? {};
      return standing === 'asked' && link?.hash === hash && includesDid([createdBy ?? '', ...admins], senderDid);
    },
    inGroups: false,
    // The groups feature keeps this signal until it can be sent, so the outbox need not store it.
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
export type FeatureControl = Of<
  { [K in keyof Table]: Table[K] extends { changes: 'feature' } ? K : never }[keyof Table]
>;

/** The signals that are stored until there is a connection, also across reloads. */
export type WaitingControl = {
  [K in keyof Table]: Table[K] extends { waits: true | 'for good' } ? K : never;
}[keyof Table];

export const kindOf = (control: PeerControl) => controlKinds[control.kind] as Kind<PeerControl>;

/** Applies a signal to this tab's state. Returns false if a feature has to handle it. */
export function applyControl(control: PeerControl, source: SignalSource, target: SignalTarget): boolean {
  const { changes } = kindOf(control);
  if (typeof changes !== 'function') return false;
  changes(control, source, target);
  return true;
}
