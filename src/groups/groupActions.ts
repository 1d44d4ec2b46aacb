/** What the user does in groups. All but the address to share is fetched with the first tap. */
import { buildGroupInviteUrl } from '../foundation/contactInput';
import { resolvePublicOrigin } from '../foundation/origin';
import type { GroupRecord } from '../foundation/records';
import { opensGroup } from '../protocol/groups/groupId';
import type { ActionDeps, GroupActions, LateActions } from './groupServices';
import { loadTexts } from './loadTexts';

export function createGroupActions(deps: ActionDeps): GroupActions {
  async function load(): Promise<LateActions> {
    const [{ createLateActions }] = await Promise.all([import('./actions/lateActions'), loadTexts()]);
    return createLateActions(deps);
  }
  const late = <K extends keyof LateActions>(name: K): LateActions[K] =>
    (async (...args: never[]) => {
      const action = (await load())[name] as (...args: never[]) => Promise<unknown>;
      return action(...args);
    }) as LateActions[K];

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
      if (!token || !opensGroup(group, token, deps.now())) return null;
      return buildGroupInviteUrl(resolvePublicOrigin(), {
        groupId: group.id,
        name: group.name,
        owner: group.createdBy,
        token,
      });
    },
  };
}
