import type { Rows } from '../rows';

/** Messages that wait to be sent. */
export const outbox = {
  title: ['发件箱（离线待发送）', 'Outbox (Offline Pending)'],
  retryAll: ['全部重试', 'Retry All'],
  clearAll: ['全部清空', 'Clear All'],
  clearConfirm: ['清空发件箱？未送达的消息会被丢弃。', 'Clear outbox? Undelivered messages will be discarded.'],
  emptyTitle: ['发件箱是空的', 'Outbox is empty'],
  emptyDesc: ['所有离线和排队的消息都已送达', 'All offline and queued messages delivered'],
  uploadingStatus: ['正在上传', 'Uploading'],
  failedStatus: ['失败', 'Failed'],
  queuedStatus: ['等待发送', 'Waiting'],
  retryOne: ['重试', 'Retry'],
  deleteOne: ['删除', 'Delete'],
  bannerSummary: ['{n} 条消息离线待发送', '{n} messages pending offline'],
} satisfies Rows;
