import type { Rows } from './rows';

/** Texts of the menu with the actions for a whole conversation. */
export const sessionMenu = {
  open: ['打开聊天', 'Open chat'],
  pin: ['置顶', 'Pin'],
  unpin: ['取消置顶', 'Unpin'],
  mute: ['消息免打扰', 'Mute'],
  unmute: ['取消免打扰', 'Unmute'],
  expire: ['限时消息', 'Disappearing messages'],
  block: ['拉黑', 'Block'],
  unblock: ['解除拉黑', 'Unblock'],
  addMembers: ['添加成员', 'Add members'],
  groupInfo: ['群聊信息', 'Group info'],
  markRead: ['标为已读', 'Mark as read'],
  markUnread: ['标为未读', 'Mark as unread'],
  archive: ['归档', 'Archive'],
  unarchive: ['取消归档', 'Unarchive'],
  clear: ['清空聊天记录', 'Clear chat history'],
  leave: ['退出群聊', 'Leave group'],
  dissolve: ['解散群聊', 'Dissolve group'],
  remark: ['设置备注', 'Set remark'],
  deleteLocal: ['删除聊天（仅本设备）', 'Delete chat (this device)'],
  safety: ['核对安全码', 'Verify safety number'],
  safetyOk: ['安全码已核对', 'Safety number verified'],
} satisfies Rows;
