/** Checks whether the user may change a group, and makes the change. */

import type { Store } from '../../foundation/app';
import { throwWhileMoving } from '../../foundation/departure';
import { normalizeDid } from '../../foundation/did';
import { displayNickname, groupDisplayName } from '../../foundation/displayNames';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Did, GroupId, GroupRecord, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findContact, findGroup } from '../../messaging/contactList';
import { mentionNameOf } from '../../messaging/sending/mentions';
import { isConnected } from '../../messaging/session';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { type GroupRole, groupRoleOf, isGroupMember } from '../../protocol/groups/roles';
import type { ActionDeps } from '../groupServices';

/** If the gateway has not confirmed a change of a group within this time, the user is told that the change still waits. */
const TELL_USER_OF_UNCONFIRMED_GROUP_CHANGE_AFTER_MS = 3_000;

/** Resolves with true as soon as the condition holds, or with false after the timeout. */
const waitUntil = (store: Store, isTrue: () => boolean): Promise<boolean> =>
  new Promise((done) => {
    const finish = () => {
      clearTimeout(timer);
      stop();
      done(isTrue());
    };
    const timer = setTimeout(finish, TELL_USER_OF_UNCONFIRMED_GROUP_CHANGE_AFTER_MS);
    const stop = store.subscribe(() => isTrue() && finish());
  });

export type OwnGroup = { me: Identity; group: GroupRecord; role: GroupRole };

export function createOwnGroups({ store, services }: ActionDeps) {
  return {
    /** Throws an error with the text `refusal` if the user is not a member of the group, or if the group was dissolved. */
    open(groupId: GroupId, refusal: TextKey): OwnGroup {
      throwWhileMoving();
      const { myIdentity: me, groups } = store.get();
      if (!me) throw new ErrorForUser('sendErr.identityNotReady');
      const group = findGroup(groups, groupId);
      if (group?.needsUpdate) throw new ErrorForUser('chats.groupOutdated');
      if (!group || group.isClosed || group.isProvisional || !isGroupMember(group, me.did))
        throw new ErrorForUser(refusal);
      return { me, group, role: groupRoleOf(me.did, group.createdBy, group.admins) };
    },

    /** Changes a group. Throws if the change is refused, which can happen if the group has changed since the user opened the screen. */
    async change(groupId: GroupId, change: GroupChange, refusal: TextKey): Promise<void> {
      if ((await services.groupLogs.change(groupId, change)) === 'refused') throw new ErrorForUser(refusal);
    },

    /**
     * Tells the user that a change is done once the gateway has it, or that it still waits. Says nothing if the change had no effect
     * because the user had lost the right to make it: the user is told about that when the group's log is read.
     */
    async announce(groupId: GroupId, what: string, isInEffect: (group: GroupRecord) => boolean): Promise<void> {
      const group = () => findGroup(store.get().groups, groupId);
      const isTaken = () => !group()?.waiting?.length;
      const isSoon = isTaken() || (isConnected(store.get(), services.session) && (await waitUntil(store, isTaken)));
      const present = group();
      if (!isSoon) services.toast(translate('group.changeWaits', { what }));
      else if (!present || isInEffect(present)) services.toast(what);
    },

    /**
     * The name that this person chose for themselves. All members of the group will read it, so the name that the user privately gave this
     * person is never used.
     */
    publicNameOf(did: Did): string {
      const { contacts, nicknames } = store.get();
      const name = findContact(contacts, did)?.name ?? nicknames[normalizeDid(did)];
      return name ? mentionNameOf(displayNickname(name)) : '';
    },

    /** Asks the user to confirm an action in a group. The dialog's title is the group's name, because another chat may be on the screen. */
    agrees: (group: GroupRecord, question: string, confirmLabel: string): Promise<boolean> =>
      services.overlays.confirm({ title: groupDisplayName(group.name), text: question, confirmLabel, danger: true }),
  };
}

export type OwnGroups = ReturnType<typeof createOwnGroups>;
