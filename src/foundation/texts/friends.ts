import type { Rows } from './rows';

/** Texts about friend requests. */
export const friends = {
  title: ['新的朋友', 'New friends'],
  hint: [
    '通过后对方会出现在通讯录，就可以聊天了。',
    'They appear in Contacts only after accepting, then you can chat.',
  ],
  empty: ['还没有好友申请', 'No friend requests yet'],
  pending: ['待处理', 'Pending'],
  sent: ['已发送', 'Sent'],
  accept: ['接受', 'Accept'],
  decline: ['拒绝', 'Decline'],
  withdraw: ['撤回', 'Withdraw'],
  waiting: ['等待对方通过', 'Waiting for acceptance'],
  linkTitle: ['添加为好友？', 'Add as a friend?'],
  linkToGroup: ['加入 TA 的群聊？', 'Join their group?'],
  nobodyKnows: ['目前查不到这是谁', 'Nobody can say right now who this is'],
} satisfies Rows;
