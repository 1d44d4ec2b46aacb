import type { Rows } from '../rows';

/** What went wrong in a group, and what its encryption reports. */
export const groupErr = {
  needNickname: ['请输入昵称', 'Please enter a nickname'],
  identityGateway: ['身份或连接尚未就绪', 'Identity or gateway not ready'],
  groupKeyFail: ['无法生成群密钥', 'Could not generate group keys'],
  inviteDistFail: [
    '{n} 份邀请或密钥未送达（对方上线后会自动补收）',
    '{n} invite/key deliveries failed (peers can catch up from the sequencer offline)',
  ],
  groupMissing: ['该群聊不存在或已解散', 'This group does not exist or was dissolved'],
  pickNewFriends: ['请选择还不在群里的好友', 'Pick friends who are not already in the group'],
  inviteNotifyFail: [
    '{n} 份邀请或通知发送失败，对方之后可能仍会补收',
    '{n} invites or notices failed — they may still catch up from the sequencer',
  ],
  cannotRename: ['你不能修改这个群的名称', 'You cannot rename this group'],
  needGroupName: ['请输入群名称', 'Please enter a group name'],
  cannotAvatar: ['你不能更换这个群的头像', 'You cannot change this group photo'],
  needOnlineAvatar: ['尚未连接，请联网后再更换头像', 'Not connected yet — reconnect before changing your avatar'],
  needOnlineGroupAvatar: [
    '尚未连接，请联网后再更换群头像',
    'Not connected yet — reconnect before changing the group photo',
  ],
  syncGroupKeyAsked: ['正在同步群密钥，请稍候…', 'Requested group key sync from the sequencer — hang on…'],
  syncStillFail: [
    '这些群消息仍无法解密，请等其他成员上线后再试',
    'Still cannot decrypt these group messages. Try again after members come online',
  ],
  syncRetryOk: ['已用最新的群密钥解密离线群消息', 'Offline group messages were decrypted with the latest group key'],
  cannotNotice: ['群聊不可用或已解散，无法发布公告', 'Group unavailable or dissolved; cannot post announcement'],
  cannotTransfer: ['群聊不可用或已解散，无法转让群主', 'Group unavailable or dissolved; cannot transfer ownership'],
  cannotMuteAll: ['群聊不可用或已解散，无法切换全员禁言', 'Group unavailable or dissolved; cannot toggle mute all'],
  notOwner: ['只有群主可以进行此操作', 'Only the group owner can perform this action'],
  bannedCannotRejoin: ['你已被移出该群聊，无法重新加入', 'You have been removed from this group and cannot rejoin'],
  notAdmin: ['只有群主或管理员可以进行此操作', 'Only group owner or admins can perform this action'],
  cannotMute: ['不能禁言管理员', 'Cannot mute an admin'],
  linkExpired: ['邀请链接已过期', 'Invite link has expired'],
  tooManyMembers: ['群人数上限为 {n} 人', 'A group can have up to {n} members'],
  keyExpired: [
    '🔒 消息密钥已过期，无法解密（请同步群密钥）',
    '🔒 The key of this message has expired, so it cannot be decrypted (sync the group key)',
  ],
} satisfies Rows;
