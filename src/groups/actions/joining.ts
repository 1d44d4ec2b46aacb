/** Coming in by a link that a member gave away. Of it only whom to ask and the token count: whatever else it says, nobody has proven. */
import { parseContactInput } from '../../foundation/contactInput';
import { isGroupDid, PERSON_DID, withoutDid } from '../../foundation/did';
import { groupDisplayName } from '../../foundation/displayNames';
import type { GroupId, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findContact, findGroup, upsertGroupContact } from '../../messaging/contactList';
import { hashOfToken, isOver } from '../../protocol/groups/groupId';
import { joinPayload } from '../../protocol/groups/groupPayloads';
import type { ActionDeps } from '../groupServices';

/** Each changes the group for all, so the next one is asked while nobody has let the user in. */
const ASK_NEXT_AFTER_MS = 3_000;

export function createJoining({ store, services, now }: ActionDeps) {
  const say = (key: TextKey) => services.toast(translate(key));

  /** Null while the user could still come in. */
  function openKnown(groupId: GroupId, me: Identity): true | null {
    const { groups, contacts } = store.get();
    const group = findGroup(groups, groupId);
    // Whoever has refused before may have been named by a forged link.
    if (group?.standing === 'asked') return null;
    const isOut = findContact(contacts, groupId)?.removedFromGroup;
    if (group ? group.bannedDids.includes(me.did) : isOut) {
      say('groupErr.bannedCannotRejoin');
      return true;
    }
    // Somebody who was let in by a member who is removed goes with them, and may come back.
    if (!group || isOut) return null;
    // Its chat may have been deleted.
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
      if (openKnown(groupId, me)) return true;
      if (!token || !isGroupDid(groupId) || !PERSON_DID.test(owner)) {
        say('groupErr.linkNeeded');
        return true;
      }
      const shown = { hash: hashOfToken(token), expiresAt };
      if (isOver(shown, now())) {
        say('groupErr.linkExpired');
        return true;
      }
      services.groupLogs.begin(groupId, { name, createdBy: owner, admins: others, standing: 'asked', link: shown });
      // The chat of an earlier request may have been deleted.
      const asked = findGroup(store.get().groups, groupId);
      if (asked) store.set('contacts', (all) => upsertGroupContact(all, asked));
      // A request that was withdrawn before no longer is, whenever this page ends.
      await services.stateSaver.save();
      // Whoever lets people in, on a new device, finds the group by its log.
      const doorkeepers = withoutDid([owner, ...others], me.did);
      const request = joinPayload(groupId, me.did, me.nickname, token);
      // With the token the request can be sent again: see `askToJoinAgain`.
      await services.groupLogs.learn(groupId, { inviteLink: { token, createdAt: now(), expiresAt, createdBy: owner } });
      for (const [i, did] of doorkeepers.entries())
        await services.groupKeys.tell(did, request, { asksFor: groupId, delayMs: i * ASK_NEXT_AFTER_MS });
      services.threads.openThread(groupId);
      services.toast(`${translate('scanner.actionJoinGroup')}: ${groupDisplayName(name)}`);
      return true;
    },
  };
}
