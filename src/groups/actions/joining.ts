/**
 * Joining a group by an invite link. The link says which members to ask, and which token to show them. Everything else in it, such as the
 * group's name, may be false.
 */
import { parseContactInput } from '../../foundation/contactInput';
import { isGroupDid, PERSON_DID_PATTERN, withoutDid } from '../../foundation/did';
import { groupDisplayName } from '../../foundation/displayNames';
import type { GroupId, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findContact, findGroup, upsertGroupContact } from '../../messaging/contactList';
import { hashOfToken, isLinkExpired } from '../../protocol/groups/groupId';
import { joinPayload } from '../../protocol/groups/groupPayloads';
import type { ActionDeps } from '../groupServices';

/**
 * Several members are asked to let the user in, with this pause after each. Usually the first one has answered by then, so the group's
 * log gets only one commit for it.
 */
const PAUSE_BETWEEN_GROUP_JOIN_REQUESTS_TO_MEMBERS_MS = 3_000;

export function createJoining({ store, services, now }: ActionDeps) {
  const say = (key: TextKey) => services.toast(translate(key));

  /**
   * If the user is in the group, opens its chat. If the user was removed from it, says so. Returns true in both cases, and null if the user
   * can ask to join.
   */
  function openIfKnown(groupId: GroupId, me: Identity): true | null {
    const { groups, contacts } = store.get();
    const group = findGroup(groups, groupId);
    // The user has asked to join before. Even if that was refused, let the user ask again: the refusal may have come from a person whom a
    // forged link named as the owner.
    if (group?.standing === 'asked') return null;
    const isOut = findContact(contacts, groupId)?.removedFromGroup;
    if (group ? group.bannedDids.includes(me.did) : isOut) {
      say('groupErr.bannedCannotRejoin');
      return true;
    }
    // A user who is out of the group without being banned was only removed because the member who had let the user in was removed. This
    // user can join again.
    if (!group || isOut) return null;
    // The user may have deleted the group's chat, so add the chat to the contact list again.
    store.set('contacts', (all) => upsertGroupContact(all, group));
    services.threads.openThread(groupId);
    return true;
  }

  return {
    async joinGroupFromUrlOrInput(input: string): Promise<boolean> {
      const { myIdentity: me } = store.get();
      const link = parseContactInput(input);
      if (!me || !link?.isGroup) return false;
      const { did: groupId, owner = '', others = [], token, expiresAt = 0, name = '' } = link;
      if (openIfKnown(groupId, me)) return true;
      if (!token || !isGroupDid(groupId) || !PERSON_DID_PATTERN.test(owner)) {
        say('groupErr.linkNeeded');
        return true;
      }
      const shown = { hash: hashOfToken(token), expiresAt };
      if (isLinkExpired(shown, now())) {
        say('groupErr.linkExpired');
        return true;
      }
      services.groupLogs.begin(groupId, { name, createdBy: owner, admins: others, standing: 'asked', link: shown });
      // The user may have asked to join this group before and have deleted its chat since, so add the chat to the contact list again.
      const asked = findGroup(store.get().groups, groupId);
      if (asked) store.set('contacts', (all) => upsertGroupContact(all, asked));
      // If the user had withdrawn an earlier request to join, this new request cancels the withdrawal. Store that now, because the page may
      // be closed.
      await services.stateSaver.save();
      // If the invite link names the user as one of the members who let people in, send the request only to the others: the user is in the
      // group already, and this new device will learn that from the group's log.
      const membersToAsk = withoutDid([owner, ...others], me.did);
      const request = joinPayload(groupId, me.did, me.nickname, token);
      // Store the link's token, so that `repeatJoinRequests` can send the request again.
      await services.groupLogs.learn(groupId, { inviteLink: { token, createdAt: now(), expiresAt, createdBy: owner } });
      for (const [i, did] of membersToAsk.entries())
        await services.groupKeys.tell(did, request, {
          asksFor: groupId,
          delayMs: i * PAUSE_BETWEEN_GROUP_JOIN_REQUESTS_TO_MEMBERS_MS,
        });
      services.threads.openThread(groupId);
      services.toast(`${translate('scanner.actionJoinGroup')}: ${groupDisplayName(name)}`);
      return true;
    },
  };
}
