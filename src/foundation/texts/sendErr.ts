import type { Rows } from './rows';

/** Texts that say why a message was not sent. */
export const sendErr = {
  forwardBad: ['无法转发到这个聊天', 'Cannot forward to this chat'],
  forwardOffline: ['当前离线，转发仅保存在本设备', 'Offline — forward saved on this device only'],
  forwardFail: ['转发失败', 'Forward failed'],
  originalMissing: [
    '本设备上找不到原消息（可能已被删除）',
    'Original message is not on this device (it may have been deleted)',
  ],
  keyNotReady: [
    '密钥仍在发布，普通消息可能发送失败，但可以先发好友申请。',
    'Keys are still publishing — normal messages may fail. Friend requests can still be tried.',
  ],
  groupDissolved: ['该群聊已解散', 'This group was dissolved'],
  groupDissolvedComposer: ['该群聊已解散，无法发送消息', 'This group was dissolved — you cannot send messages'],
  groupRemovedComposer: [
    '你已不在该群聊中，无法发送消息',
    'You are no longer in this group — you cannot send messages',
  ],
  notInGroup: ['你已不在该群聊中', 'You are no longer in this group'],
  accountLeaving: [
    '账号正在转移到另一台设备，请稍后再试',
    'This account is just moving to another device. Try again in a moment',
  ],
  accountMoved: ['账号已转移到另一台设备', 'This account has moved to another device'],
  accountLeft: ['账号已转移到另一台设备，请在那里继续', 'This account has moved to another device. Go on there'],
  blocked: ['你已拉黑此人，消息不会发出', 'You have blocked this person, so nothing is sent to them'],
  linkOver: ['邀请链接已失效，请向群成员要新的链接', 'This invite link no longer works. Ask a member for a new one'],
  groupFull: ['群聊已满，等有人退出后再打开邀请链接', 'This group is full. Open the link again once somebody has left'],
  groupOutdated: ['先更新 Halvex，才能在这个群聊里发言', 'Update Halvex to write in this group'],
  groupLong: ['先加载这个群聊，才能发言', 'Load this group before you write there'],
  notLetIn: ['还没有人让你进群，进群后才能发言', 'Nobody has let you in yet. You can write once you are in the group'],
  aiNoAttach: ['AI 聊天暂不支持附件', 'Attachments are not supported in AI chat yet'],
  noGeo: ['当前环境无法获取位置', 'Location is not available here'],
  gatewayDown: ['未连接', 'Not connected'],
  keyPublishFail: [
    '加密密钥发布失败。为了安全，不允许明文发送。',
    'Could not publish encryption keys. For safety, plaintext send is not allowed.',
  ],
  attachFail: ['附件发送失败', 'Could not send attachment'],
  identityNotReady: ['身份尚未就绪', 'Identity not ready'],
  encryptFail: ['加密发送失败', 'Encrypted send failed'],
  resendGenericFail: ['重发失败', 'Resend failed'],
  mailboxFull: [
    '{name} 的离线信箱已满，这条消息可能没有存下，请稍后再试',
    "{name}'s offline mailbox is full — this message may not have been stored. Try again later",
  ],
  mailboxFullNotStored: [
    '{name} 的离线信箱已满，这条消息没有存下，请稍后再试',
    "{name}'s offline mailbox is full — this message was not stored. Try again later",
  ],
  mailboxFullDropped: [
    '{name} 的离线信箱已满，{n} 条较早的消息被丢弃，请稍后再试',
    "{name}'s offline mailbox is full — {n} older {n|message was|messages were} dropped. Try again later",
  ],
  duplicateBlocked: ['已拦截重复消息', 'Duplicate message blocked'],
  outboxSaturated: ['待发送消息过多，请稍后重试', 'Outbox queue full, please retry shortly'],
  textCut: ['文字过长，已截取 {n} 字', 'Text cut at {n} characters'],
  rateLimited: ['发送太快，请慢一点', 'Sending too fast, please slow down'],
} satisfies Rows;
