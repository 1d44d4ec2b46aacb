/** A group as the user may change it, or the reason why not. */

import type { Store } from '../../foundation/app';
import { mustBeHere } from '../../foundation/departure';
import { normalizeDid } from '../../foundation/did';
import { displayNickname, groupDisplayName } from '../../foundation/displayNames';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Did, GroupId, GroupRecord, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findContact, findGroup } from '../../messaging/contactList';
import { callName } from '../../messaging/sending/mentions';
import { isConnected } from '../../messaging/session';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { type GroupRole, groupRoleOf, isGroupMember } from '../../protocol/groups/roles';
import type { ActionDeps } from '../groupServices';

/** An open line takes no longer. */
const SOON_MS = 3_000;

/** Whether it became so in time. */
const whenTrue = (store: Store, isTrue: () => boolean): Promise<boolean> =>
  new Promise((done) => {
    const finish = () => {
      clearTimeout(timer);
      stop();
      done(isTrue());
    };
    const timer = setTimeout(finish, SOON_MS);
    const stop = store.subscribe(() => isTrue() && finish());
  });

export type OwnGroup = { me: Identity; group: GroupRecord; role: GroupRole };

export function createOwnGroups({ store, services }: ActionDeps) {
  return {
    /** Fails with `refusal` where the user does not belong, or no longer. */
    open(groupId: GroupId, refusal: TextKey): OwnGroup {
      mustBeHere();
      const { myIdentity: me, groups } = store.get();
      if (!me) throw new ErrorForUser('sendErr.identityNotReady');
      const group = findGroup(groups, groupId);
      if (group?.needsUpdate) throw new ErrorForUser('chats.groupOutdated');
      if (!group || group.isClosed || group.isProvisional || !isGroupMember(group, me.did))
        throw new ErrorForUser(refusal);
      return { me, group, role: groupRoleOf(me.did, group.createdBy, group.admins) };
    },

    /** The reducer has the last word: the group may have changed since the user looked. */
    async change(groupId: GroupId, change: GroupChange, refusal: TextKey): Promise<void> {
      if ((await services.groupLogs.change(groupId, change)) === 'refused') throw new ErrorForUser(refusal);
    },

    /**
     * What was done, once everybody can know it, or that it waits for that. Whoever has lost their say meanwhile hears so from the log.
     */
    async say(groupId: GroupId, what: string, isSo: (group: GroupRecord) => boolean): Promise<void> {
      const group = () => findGroup(store.get().groups, groupId);
      const isTaken = () => !group()?.waiting?.length;
      const isSoon = isTaken() || (isConnected(store.get(), services.session) && (await whenTrue(store, isTaken)));
      const present = group();
      if (!isSoon) services.toast(translate('group.changeWaits', { what }));
      else if (!present || isSo(present)) services.toast(what);
    },

    /** As they call themselves: everybody in the group reads it, so never the user's own remark. */
    publicNameOf(did: Did): string {
      const { contacts, nicknames } = store.get();
      const name = findContact(contacts, did)?.name ?? nicknames[normalizeDid(did)];
      return name ? callName(displayNickname(name)) : '';
    },

    /** Names the group, which need not be the one on the screen. */
    agrees: (group: GroupRecord, question: string, confirmLabel: string): Promise<boolean> =>
      services.overlays.confirm({ title: groupDisplayName(group.name), text: question, confirmLabel, danger: true }),
  };
}

export type OwnGroups = ReturnType<typeof createOwnGroups>;
