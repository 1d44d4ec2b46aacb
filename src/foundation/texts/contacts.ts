import type { Rows } from './rows';

/** Texts of the contact list. */
export const contacts = {
  searchPlaceholder: ['搜索昵称、备注或账号', 'Search name, remark, or number'],
  section: ['联系人', 'Contacts'],
  searchResults: ['搜索结果（{n}）', 'Results ({n})'],
  empty: ['还没有好友', 'No friends yet'],
  emptyHint: ['点 + 添加好友，等对方通过就能聊天', 'Tap + to add someone and wait for acceptance'],
  noMatch: ['没有找到“{q}”', 'No friends matching “{q}”'],
  newFriends: ['新的朋友', 'New friends'],
  pendingIn: ['{n} 条待处理', '{n} pending'],
  viewOutgoing: ['查看已发送的申请', 'View sent requests'],
  addOrAccept: ['添加好友或处理申请', 'Add or accept friend requests'],
  startGroup: ['发起群聊', 'New group'],
  groupNeedMore: ['再添加至少一位好友就能建群', 'Add at least one more friend to create a group'],
  groupNeedFriends: ['先添加好友，再发起群聊', 'Add friends first, then create a group'],
  groupPick: ['选择好友建群', 'Pick friends for a group'],
  meSuffix: ['（我）', ' (me)'],
} satisfies Rows;
