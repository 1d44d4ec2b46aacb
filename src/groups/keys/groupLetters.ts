/** What one member sends another: invitations, keys, requests for them, and requests to be let in. */
import type { SenderKeyDistribution } from '../../crypto/actions';
import { includesDid, isGroupDid, normalizeDid, sameDid } from '../../foundation/did';
import { parseFields, readFields, readText } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import type { Arrival } from '../../messaging/arrival';
import { displayNameForDid, findGroup } from '../../messaging/contactList';
import { isConfirmedPeer } from '../../messaging/contacts/isConfirmedPeer';
import { placeRows } from '../../messaging/placeMessages';
import { systemRow } from '../../messaging/systemRow';
import { kickPayload } from '../../protocol/groups/groupPayloads';
import {
  type GroupPayload,
  type PayloadOf,
  parsePayload,
  readInviteLink,
} from '../../protocol/groups/parseGroupPayload';
import { isGroupMember } from '../../protocol/groups/roles';
import type { GroupDeps } from '../createGroups';
import { takeJoinRequest, takeRefusal } from '../joinRequests';
import type { GroupTexts } from './groupTexts';
import type { KeySharing } from './keySharing';
import type { Letters } from './letters';

const warn = (event: string, ...details: unknown[]) => console.warn(`[InboundDispatcher] ${event}`, ...details);

type Parts = { letters: Letters; sharing: KeySharing; texts: GroupTexts };

/**
 * Builds the one handler through which letters about groups pass. It parses the text, picks a
 * branch by the payload's kind and hands invitations, keys and key requests to the functions
 * below, which share `services`, `letters`, `sharing` and `texts`. A refused letter is only
 * logged, or dropped silently, and the handler still resolves; it rejects when a step fails, for
 * example when a key comes without a session.
 */
export function createGroupLetters(deps: GroupDeps, { letters, sharing, texts }: Parts) {
  const { store, services } = deps;
  const me = () => store.get().myIdentity?.did ?? '';

  /** The log alone says who belongs to the group: an invitation only has it read, from the start. */
  async function takeInvitation(payload: PayloadOf<'group_invite'>, text: string, arrival: Arrival): Promise<void> {
    const { groupId, groupName: name, members, createdBy, createdAt, avatarRef, inviteLink, seq } = payload;
    if (!isGroupDid(groupId)) return;
    const { groupLogs } = services;
    const known = findGroup(store.get().groups, groupId);
    const hasAsked = known?.standing === 'asked';
    // A group the user has merely asked to join does not count as known, so its invitation starts
    // the record again like a new one.
    const isKnown = !hasAsked && isGroupMember(known, me());
    if (!isKnown) {
      // An invitation from somebody who is not a confirmed peer marks the group, and
      // `buildGroupFanout` looks at that mark when the user first writes there.
      const standing = isConfirmedPeer(store.get(), arrival.senderDid) ? undefined : ('unconfirmed' as const);
      groupLogs.begin(groupId, { name, members, createdBy, createdAt, avatarRef, standing, lastCommitSeq: seq });
    }
    if (inviteLink) await groupLogs.learn(groupId, { inviteLink });
    await groupLogs.whenRead(groupId);
    // The log may have been read before the commit that the invitation names, so reading goes on
    // up to it before membership is judged.
    if (seq) await groupLogs.readUpTo(groupId, seq);
    const logged = groupLogs.logged(groupId);
    // `isKnown` dates from before the waits, so a repeated invitation to a group the user already
    // belongs to adds no second row. Otherwise the log must name both the user and the inviter.
    if (isKnown || !isGroupMember(logged, me()) || !isGroupMember(logged, arrival.senderDid)) return;
    // Whoever asked to join has already agreed, so this also clears an 'unconfirmed' that `begin`
    // was given above.
    if (hasAsked) await groupLogs.learn(groupId, { standing: undefined });
    const row = { ...systemRow(arrival.senderDid, arrival.relayedAt, text), groupId };
    placeRows(store, [{ threadDid: groupId, message: row }]);
    services.otherTabs.post(groupId, row);
  }

  /** Any key may come: whose texts count is judged when they do. */
  async function takeKey(distribution: SenderKeyDistribution, text: string, { senderDid }: Arrival): Promise<void> {
    const { session, groupLogs } = services;
    if (!session) throw new Error('Not connected');
    const groupId = normalizeDid(readText(distribution.group_id) ?? '');
    // The distribution names its own sender. Without this comparison, one person could hand over a
    // key in another's name.
    if (!sameDid(readText(distribution.sender_did), senderDid))
      return warn('rejecting group_sk_dist sender mismatch:', senderDid);
    try {
      await session.crypto.groupAcceptDistribution(distribution);
    } catch (error) {
      // If the session was replaced during the wait, the failure says nothing about the key, so it
      // goes to the caller instead of being logged as a bad key.
      if (services.session !== session) throw error;
      return warn('accept group_sk_dist failed', error);
    }
    const inviteLink = readInviteLink(parseFields(text)?.inviteLink);
    if (inviteLink) await groupLogs.learn(groupId, { inviteLink });
    // Whoever wrote may have to wait for their turn behind this very key.
    void texts.keyCame(groupId, senderDid).catch((error) => warn('late texts not read', error));
  }

  async function takeRequest({ groupId, chainId, seq = 0 }: PayloadOf<'group_sk_request'>, senderDid: Did) {
    const { groupLogs } = services;
    if (!findGroup(store.get().groups, groupId)) return;
    await groupLogs.whenRead(groupId);
    // Somebody who joined with commit 9 may ask while this device has read only up to 7. Reading
    // up to 9 first keeps them from being refused as a non-member. A request without `seq` counts
    // as 0 and causes no further reading.
    if (seq > groupLogs.seqOf(groupId)) await groupLogs.readUpTo(groupId, seq);
    // Fetched only after the waits, so that bans and members reflect what was just read.
    const group = sharing.openGroup(groupId);
    if (includesDid(group?.bannedDids, senderDid)) {
      warn('rejecting sk_request from banned peer:', senderDid);
      const name = displayNameForDid(store.get().contacts, senderDid);
      // A banned person gets a `group_kick` letter instead of a key, and the same handler on their
      // side passes it to `takeRefusal`.
      await letters.tell(senderDid, kickPayload(groupId, senderDid, name, me(), ''));
    } else if (group && isGroupMember(group, senderDid)) await sharing.answer(group, senderDid, chainId);
    else warn('rejecting sk_request from non-member:', senderDid);
  }

  return async (text: string, arrival: Arrival): Promise<void> => {
    const payload: GroupPayload = parsePayload(text);
    const { senderDid } = arrival;
    switch (payload.kind) {
      case 'group_invite':
        return takeInvitation(payload, text, arrival);
      case 'group_sk_dist':
        return takeKey(payload.distribution as SenderKeyDistribution, text, arrival);
      case 'group_sk_request':
        return takeRequest(payload, senderDid);
      case 'group_join':
        return takeJoinRequest(deps, payload, senderDid);
      case 'group_kick':
        return takeRefusal(deps, payload, senderDid);
      case 'group_unsupported': {
        // This row goes into the chat with the sender, not into a group's.
        const row = systemRow(senderDid, arrival.relayedAt, text);
        placeRows(store, [{ threadDid: senderDid, message: row }]);
        return services.otherTabs.post(senderDid, row);
      }
      default: {
        // A `group_sk_response` has no case of its own above, so its fields are read from the raw
        // text. If it holds a readable distribution, it takes the same way as `group_sk_dist`.
        const { kind, distribution } = parseFields(text) ?? {};
        const answer = kind === 'group_sk_response' ? readFields(distribution) : null;
        if (answer) return takeKey(answer as SenderKeyDistribution, text, arrival);
        return warn('rejecting a payload about a group:', senderDid);
      }
    }
  };
}
