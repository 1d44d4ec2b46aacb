import type { Rows } from '../foundation/texts/rows';

export const outboxTexts = {
  title: ['发件箱（离线待发送）', 'Outbox (Offline Pending)'],
  retryAll: ['全部重试', 'Retry All'],
  clearAll: ['全部清空', 'Clear All'],
  clearConfirm: ['清空发件箱？未送达的消息会被丢弃。', 'Clear outbox? Undelivered messages will be discarded.'],
  emptyTitle: ['发件箱是空的', 'Outbox is empty'],
  emptyDesc: ['没有消息在等待发送', 'No message is waiting to be sent'],
  uploadingStatus: ['正在上传', 'Uploading'],
  queuedStatus: ['等待发送', 'Waiting'],
  retryOne: ['重试', 'Retry'],
  deleteOne: ['删除', 'Delete'],
} satisfies Rows;
