/**
 * What the user can do in groups. The code of all actions except `inviteUrl` is only loaded when the user opens a sheet about groups or
 * first uses one of the actions.
 */
import { buildGroupInviteUrl, MAX_MEMBERS_BESIDES_OWNER_IN_INVITE_LINK } from '../foundation/contactInput';
import { resolvePublicOrigin } from '../foundation/origin';
import type { Did, GroupRecord } from '../foundation/records';
import { isValidInviteToken } from '../protocol/groups/groupId';
import type { ActionDeps, GroupActions, LazyActions } from './groupServices';
import { loadTexts } from './loadTexts';

/**
 * The members whom an invite link names besides the owner, because the owner may be away for good. If there are too many, the person who
 * shares the link is chosen first, then admins, then other members.
 */
function membersInLink({ createdBy, admins = [], members }: GroupRecord, me: Did = ''): Did[] {
  const others = [...new Set([me, ...admins, ...members])].filter((did) => did && did !== createdBy);
  return others.slice(0, MAX_MEMBERS_BESIDES_OWNER_IN_INVITE_LINK).sort();
}

export function createGroupActions(deps: ActionDeps): GroupActions {
  async function load(): Promise<LazyActions> {
    const [{ createLazyActions }] = await Promise.all([import('./actions/lazyActions'), loadTexts()]);
    return createLazyActions(deps);
  }
  const late = <K extends keyof LazyActions>(name: K): LazyActions[K] =>
    (async (...args: never[]) => {
      const action = (await load())[name] as (...args: never[]) => Promise<unknown>;
      return action(...args);
    }) as LazyActions[K];

  return {
    handleCreateGroup: late('handleCreateGroup'),
    handleAddMembers: late('handleAddMembers'),
    handleRenameGroup: late('handleRenameGroup'),
    handleGroupAvatarFile: late('handleGroupAvatarFile'),
    handleUpdateGroupNotice: late('handleUpdateGroupNotice'),
    handleTransferOwnership: late('handleTransferOwnership'),
    handleToggleGroupMuteAll: late('handleToggleGroupMuteAll'),
    handleKickMember: late('handleKickMember'),
    handleSetGroupAdmins: late('handleSetGroupAdmins'),
    handleMuteGroupMember: late('handleMuteGroupMember'),
    handleCreateGroupInviteLink: late('handleCreateGroupInviteLink'),
    handleRevokeGroupInviteLink: late('handleRevokeGroupInviteLink'),
    joinGroupFromUrlOrInput: late('joinGroupFromUrlOrInput'),
    leaveGroup: late('leaveGroup'),
    dissolveGroup: late('dissolveGroup'),

    inviteUrl(group: GroupRecord): string | null {
      const token = group.inviteLink?.token;
      if (!token || !isValidInviteToken(group, token, deps.now())) return null;
      return buildGroupInviteUrl(resolvePublicOrigin(), {
        groupId: group.id,
        name: group.name,
        owner: group.createdBy,
        others: membersInLink(group, deps.store.get().myIdentity?.did),
        token,
        expiresAt: group.link?.expiresAt,
      });
    },
  };
}
