/**
 * Joining a group by an invite link. The link only says whom to ask and with which token. The rest of it, such as the group's name, is
 * unproven.
 */
import { parseContactInput } from '../../foundation/contactInput';
import { isGroupDid, PERSON_DID, withoutDid } from '../../foundation/did';
import { groupDisplayName } from '../../foundation/displayNames';
import type { GroupId, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findContact, findGroup, upsertGroupContact } from '../../messaging/contactList';
import { hashOfToken, isLinkExpired } from '../../protocol/groups/groupId';
import { joinPayload } from '../../protocol/groups/groupPayloads';
import type { ActionDeps } from '../groupServices';

/** Pause before the next member is asked to let the user in. Each approval is a commit in the group's log, so one should be enough. */
const JOIN_REQUEST_INTERVAL_MS = 3_000;

export function createJoining({ store, services, now }: ActionDeps) {
  const say = (key: TextKey) => services.toast(translate(key));

  /** Opens the chat if the user is in the group, or says that they were removed. Null if the user can ask to join. */
  function openIfKnown(groupId: GroupId, me: Identity): true | null {
    const { groups, contacts } = store.get();
    const group = findGroup(groups, groupId);
    // Ignore an earlier refusal: it may have come from somebody whom a forged link named as the owner.
    if (group?.standing === 'asked') return null;
    const isOut = findContact(contacts, groupId)?.removedFromGroup;
    if (group ? group.bannedDids.includes(me.did) : isOut) {
      say('groupErr.bannedCannotRejoin');
      return true;
    }
    // The user may have lost their place because the member who had let them in was removed. Then they can join again.
    if (!group || isOut) return null;
    // The user may have deleted the chat of this group.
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
      if (!token || !isGroupDid(groupId) || !PERSON_DID.test(owner)) {
        say('groupErr.linkNeeded');
        return true;
      }
      const shown = { hash: hashOfToken(token), expiresAt };
      if (isLinkExpired(shown, now())) {
        say('groupErr.linkExpired');
        return true;
      }
      services.groupLogs.begin(groupId, { name, createdBy: owner, admins: others, standing: 'asked', link: shown });
      // The user may have deleted the chat of an earlier request to join.
      const asked = findGroup(store.get().groups, groupId);
      if (asked) store.set('contacts', (all) => upsertGroupContact(all, asked));
      // The user may have withdrawn an earlier request. Save now that this no longer counts, in case the page ends.
      await services.stateSaver.save();
      // The link may name the user as a member to ask. Then they are in the group already, and a new device learns that from the group's
      // log.
      const membersToAsk = withoutDid([owner, ...others], me.did);
      const request = joinPayload(groupId, me.did, me.nickname, token);
      // Keep the token, so that `repeatJoinRequests` can repeat the request.
      await services.groupLogs.learn(groupId, { inviteLink: { token, createdAt: now(), expiresAt, createdBy: owner } });
      for (const [i, did] of membersToAsk.entries())
        await services.groupKeys.tell(did, request, { asksFor: groupId, delayMs: i * JOIN_REQUEST_INTERVAL_MS });
      services.threads.openThread(groupId);
      services.toast(`${translate('scanner.actionJoinGroup')}: ${groupDisplayName(name)}`);
      return true;
    },
  };
}
