import type { Rows } from './rows';

/** Questions before actions that cannot be undone. */
export const confirm = {
  deleteChat: [
    '删除本设备上与“{name}”的聊天？聊天记录会被清空，对方不会收到通知。',
    'Delete the chat with “{name}” on this device? History will be cleared. They will not be notified.',
  ],
  /** Added to the question whether to delete the chat with a friend, to say that the friend is also removed from the contacts. */
  leavesContacts: ['对方也会从你的通讯录中移除。', ' They leave your contacts, too.'],
  withdrawJoining: [
    '撤回加入“{name}”的申请？聊天会从本设备删除。除非你再次申请，或有成员邀请你，否则你不会入群。',
    'Withdraw your request to join “{name}”? The chat is deleted. You stay out unless you ask again, or a member adds you.',
  ],
  clearChat: [
    '清空本设备上与“{name}”的聊天记录？联系人会保留，对方不会收到通知。',
    'Clear chat history with “{name}” on this device? The contact stays. They will not be notified.',
  ],
  block: [
    '拉黑“{name}”？你将看不到对方的消息，对方也看不到你的在线状态，也不会收到通知。你们共同的群聊照常进行。你们的聊天会从本设备删除；解除拉黑后，聊天和好友关系都不会恢复。',
    'Block “{name}”? You will not see their messages, and they will not see your online status. They will not be notified. Groups that you share go on as before. Your chat is deleted from this device, and unblocking brings back neither the chat nor the friend.',
  ],
  leaveGroup: [
    '退出这个群聊？之后你将无法接收和解密新消息（前向安全密钥更新已启用）。继续吗？',
    'Leave this group? You will not receive or decrypt new messages (Forward-secure Epoch Ratchet active). Continue?',
  ],
  dissolveGroup: [
    '为所有人解散这个群聊？旧消息会留在本设备上。继续吗？',
    'Dissolve this group for everyone? Old messages stay on this device. Continue?',
  ],
  unblockToAdd: [
    '你已拉黑此人。解除拉黑并发送好友申请？',
    'This person is blocked. Unblock and send a friend request?',
  ],
  kickMember: [
    '移出“{name}”？对方将无法解密之后的消息（前向安全密钥更新已启用）。继续吗？',
    'Remove “{name}”? They will not be able to decrypt future messages (Forward-secure Epoch Ratchet active). Continue?',
  ],
  /** Added to the question whether to remove a member from a group, to say that this person cannot be added again. */
  staysOut: ['移出后不能再次加入。', ' They cannot be added again.'],
} satisfies Rows;
