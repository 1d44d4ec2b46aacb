/**
 * What the owner and the admins can change in a group. `reduceGroup` decides whether a change is allowed. If it is not, the user is shown
 * the reason.
 */

import { includesDid, normalizeDid } from '../../foundation/did';
import { formatDisplayName, groupDisplayName } from '../../foundation/displayNames';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Did, GroupId, GroupRecord, InviteLink } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { displayNameForDid } from '../../messaging/contactList';
import { uploadAvatar } from '../../messaging/media/uploadPicture';
import { selectNamed } from '../../messaging/selectNamed';
import { isConnected } from '../../messaging/session';
import { isBanned } from '../../protocol/groups/bans';
import { committedLink, createInviteLink } from '../../protocol/groups/groupId';
import { MAX_GROUP_ANNOUNCEMENT_LENGTH, MAX_GROUP_NAME_LENGTH } from '../../protocol/groups/groupPayloads';
import {
  canEditGroupInfo,
  canKickMember,
  canManageInviteLink,
  canMuteMember,
  groupRoleOf,
  MAX_GROUP_MEMBERS,
} from '../../protocol/groups/roles';
import type { ActionDeps } from '../groupServices';
import type { OwnGroup, OwnGroups } from './ownGroups';

const WAIT_FOR_CONNECTION_TO_UPLOAD_GROUP_PHOTO_MS = 15_000;

type ReadmittedMembers = { known?: Did[] };

const mustEdit = ({ role }: OwnGroup) => {
  if (!canEditGroupInfo(role)) throw new ErrorForUser('groupErr.notAdmin');
};
const mustOwn = ({ role }: OwnGroup) => {
  if (role !== 'owner') throw new ErrorForUser('groupErr.notOwner');
};

export function createAdministration({ store, services, now }: ActionDeps, own: OwnGroups) {
  /** Returns the connection to the gateway by which a group photo is uploaded. If there is none, waits until the app has connected. */
  async function connected() {
    const { session } = services;
    if (session && isConnected(store.get(), session)) return session;
    session?.gateway.resume();
    if (session && (await session.gateway.waitForAuth(WAIT_FOR_CONNECTION_TO_UPLOAD_GROUP_PHOTO_MS))) return session;
    throw new ErrorForUser('groupErr.needOnlineGroupAvatar');
  }

  /**
   * People whom an admin has removed from the group can only come back when that admin loses this role. So before the owner removes admins
   * or takes away their role, this asks whether those people should come back. If so, returns a list of them and all present members. The
   * owner's change has to contain this list as `known` to bring them back.
   */
  async function askWhomToReadmit(
    { id, name: title, members }: GroupRecord,
    admins: readonly Did[],
  ): Promise<ReadmittedMembers> {
    const removedBy = (did: Did) => services.groupLogs.removedBy(id, did);
    const back = admins.flatMap(removedBy).slice(0, MAX_GROUP_MEMBERS + 1 - members.length);
    if (!back.length) return {};
    const named = selectNamed(store.get());
    const by = admins.flatMap((did) => (removedBy(did).length ? displayNameForDid(named, did) : [])).join(', ');
    const question = {
      title: groupDisplayName(title),
      text: translate('group.letBackIn', { by, n: back.length }),
      confirmLabel: translate('group.letBackInYes'),
      cancelLabel: translate('group.letBackInNo'),
    };
    return (await services.overlays.confirm(question)) ? { known: [...members, ...back] } : {};
  }

  return {
    async handleRenameGroup(groupId: GroupId, typed: string): Promise<void> {
      mustEdit(own.open(groupId, 'groupErr.cannotRename'));
      const name = typed.trim().slice(0, MAX_GROUP_NAME_LENGTH);
      if (!name) throw new ErrorForUser('groupErr.needGroupName');
      await own.change(groupId, { kind: 'rename', name }, 'groupErr.cannotRename');
    },

    async handleGroupAvatarFile(groupId: GroupId, file: File): Promise<void> {
      mustEdit(own.open(groupId, 'groupErr.cannotAvatar'));
      const { gateway } = await connected();
      const { prepareAvatar } = await import('../../messaging/media/prepareFile');
      const picture = await prepareAvatar(file);
      const avatar = await uploadAvatar(gateway, picture);
      await services.mediaCache.put(avatar, picture.content);
      await own.change(groupId, { kind: 'avatar', avatar }, 'groupErr.cannotAvatar');
    },

    /** Changes the group's announcement. An empty text removes it. */
    async handleUpdateGroupNotice(groupId: GroupId, typed: string): Promise<void> {
      mustEdit(own.open(groupId, 'groupErr.cannotNotice'));
      await own.change(
        groupId,
        { kind: 'notice', text: typed.trim().slice(0, MAX_GROUP_ANNOUNCEMENT_LENGTH) },
        'groupErr.cannotNotice',
      );
    },

    async handleTransferOwnership(groupId: GroupId, newOwnerDid: Did): Promise<void> {
      mustOwn(own.open(groupId, 'groupErr.cannotTransfer'));
      const name = own.publicNameOf(newOwnerDid);
      await own.change(groupId, { kind: 'transfer', did: newOwnerDid, name }, 'groupErr.cannotTransfer');
    },

    async handleToggleGroupMuteAll(groupId: GroupId, muteAll: boolean): Promise<void> {
      mustOwn(own.open(groupId, 'groupErr.cannotMuteAll'));
      await own.change(groupId, { kind: 'mute_all', muteAll }, 'groupErr.cannotMuteAll');
    },

    async handleSetGroupAdmins(groupId: GroupId, dids: readonly Did[]): Promise<void> {
      const open = own.open(groupId, 'groupErr.groupMissing');
      mustOwn(open);
      const former = (open.group.admins ?? []).filter((did) => !includesDid(dids, did));
      const back = await askWhomToReadmit(open.group, former);
      await own.change(groupId, { kind: 'admins', dids: [...dids], ...back }, 'groupErr.groupMissing');
    },

    async handleMuteGroupMember(groupId: GroupId, did: Did, durationMs: number): Promise<void> {
      const { group, role } = own.open(groupId, 'groupErr.groupMissing');
      if (!canMuteMember(role, groupRoleOf(did, group.createdBy, group.admins)))
        throw new ErrorForUser('groupErr.cannotMute');
      const expiresAt = durationMs > 0 ? now() + durationMs : Math.sign(durationMs);
      const mute = { kind: 'mute', did, name: own.publicNameOf(did), expiresAt } as const;
      await own.change(groupId, mute, 'groupErr.groupMissing');
      const isInEffect = ({ mutedMembers }: GroupRecord) => mutedMembers?.[normalizeDid(did)] !== undefined;
      if (expiresAt >= 0) void own.announce(groupId, translate('group.muteSuccess'), isInEffect);
    },

    async handleKickMember(groupId: GroupId, did: Did, shownName: string, withThem?: readonly Did[]): Promise<void> {
      const { group, role, me } = own.open(groupId, 'groupErr.groupMissing');
      if (!canKickMember(role, groupRoleOf(did, group.createdBy, group.admins)))
        throw new ErrorForUser('groupErr.notAdmin');
      const name = formatDisplayName(shownName, did);
      const question = translate('confirm.kickMember', { name }) + translate('confirm.staysOut');
      if (!withThem && !(await own.agrees(group, question, translate('group.kickAria', { name })))) return;
      const back = includesDid(group.admins, did) ? await askWhomToReadmit(group, [did]) : {};
      // Removing a member also removes the people whom that member had added, except those whom this removal lists in `known`.
      const known = withThem && (back.known ?? group.members).filter((one) => !withThem.includes(one));
      // The removed member knows the group's invite link, so replace it by a new one. If the group has no link, none is created.
      const { link: old } = own.open(groupId, 'groupErr.groupMissing').group;
      const link = old && createInviteLink(me.did, old.expiresAt, now());
      if (link) await services.groupLogs.learn(groupId, { inviteLink: link });
      const kick = {
        kind: 'kick',
        did,
        name: own.publicNameOf(did),
        link: link && committedLink(link),
        ...back,
        ...(known && { known }),
      } as const;
      await own.change(groupId, kick, 'groupErr.notAdmin');
      // Removing a member also removes the people whom that member had added. If the user has chosen other people as well, each of them is
      // removed by a separate change.
      const going = known ? services.groupLogs.addedBy(groupId, did, known) : [];
      for (const one of withThem ?? []) {
        const more = { kind: 'kick', did: one, name: own.publicNameOf(one), link: kick.link } as const;
        if (!includesDid(going, one)) await own.change(groupId, more, 'groupErr.notAdmin');
      }
      const isInEffect = ({ bannedDids }: GroupRecord) => isBanned(bannedDids, normalizeDid(did));
      void own.announce(groupId, translate('toast.kickOut', { name }), isInEffect);
    },

    async handleCreateGroupInviteLink(groupId: GroupId, expiresAt = 0): Promise<InviteLink> {
      const { me, role } = own.open(groupId, 'groupErr.groupMissing');
      if (!canManageInviteLink(role)) throw new ErrorForUser('groupErr.notAdmin');
      const link = createInviteLink(me.did, expiresAt, now());
      await services.groupLogs.learn(groupId, { inviteLink: link });
      await own.change(groupId, { kind: 'link', link: committedLink(link) }, 'groupErr.notAdmin');
      return link;
    },

    async handleRevokeGroupInviteLink(groupId: GroupId): Promise<void> {
      const { group, role } = own.open(groupId, 'groupErr.groupMissing');
      if (!canManageInviteLink(role)) throw new ErrorForUser('groupErr.notAdmin');
      if (!group.link) return;
      await own.change(groupId, { kind: 'link' }, 'groupErr.notAdmin');
      const isInEffect = ({ link }: GroupRecord) => link?.hash !== group.link?.hash;
      void own.announce(groupId, translate('group.linkRevoked'), isInEffect);
    },
  };
}
