import type { Rows } from '../../foundation/texts/rows';

/** The kinds of things that other people have not received yet. `lost` is the warning, in which `{list}` is replaced by a list of them. */
export const unheardTexts = {
  lost: [
    '对方还没有收到以下内容，继续的话就再也收不到了：{list}。',
    'Others have not heard of this yet, and never will if you go on: {list}.',
  ],
  message: ['{n} 条消息', '{n} {n|message|messages}'],
  later: ['{n} 条定时消息', '{n} scheduled {n|message|messages}'],
  unsent: ['{n} 条撤回的消息', '{n} {n|message|messages} that you unsent'],
  edit: ['{n} 条编辑过的消息', '{n} edited {n|message|messages}'],
  reaction: ['{n} 个表情回应', '{n} {n|reaction|reactions}'],
  timer: ['{n} 处限时消息设置', '{n} {n|timer|timers} for disappearing messages'],
  photo: ['你的新头像', 'your new photo'],
  friend: ['{n} 个好友申请或答复', '{n} friend {n|request or answer|requests or answers}'],
  leaving: ['{n} 个你已退出的群聊', '{n} {n|group|groups} that you left'],
  group: ['{n} 项群聊变更', '{n} {n|change|changes} to groups'],
  invitation: ['{n} 个群邀请', '{n} {n|invitation|invitations} to groups'],
  joining: ['{n} 个入群申请', '{n} {n|request|requests} to join a group'],
  post: ['{n} 条朋友圈动态', '{n} {n|post|posts} in Moments'],
  deletedPost: ['{n} 条已删除的朋友圈动态', '{n} deleted {n|post|posts} in Moments'],
  comment: ['{n} 条评论', '{n} {n|comment|comments}'],
  deletedComment: ['{n} 条已删除的评论', '{n} deleted {n|comment|comments}'],
  like: ['{n} 个赞', '{n} {n|like|likes}'],
  formerLike: ['{n} 个取消的赞', '{n} {n|like|likes} that you took back'],
} as const satisfies Rows;
