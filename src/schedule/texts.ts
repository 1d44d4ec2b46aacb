import type { Rows } from '../foundation/texts/rows';

export const scheduleSendTexts = {
  title: ['定时发送', 'Schedule Send'],
  timeMustBeFuture: ['发送时间必须晚于现在', 'Scheduled time must be in the future'],
  scheduledToast: ['已加入定时发送', 'Added to schedule queue'],
  sentToast: ['定时消息已发送', 'Scheduled message sent'],
  cancelledToast: ['已取消，内容已放回草稿', 'Cancelled. The text is in your draft again.'],
  tonight20: ['今晚 20:00', 'Tonight 20:00'],
  tomorrow09: ['明早 9:00', 'Tomorrow 09:00'],
  queueTitle: ['待发送', 'Pending Queue'],
  previewPlaceholder: ['输入消息…', 'Enter message…'],
  sendAt: ['发送时间', 'Send at'],
  in30m: ['30 分钟后', 'In 30m'],
  in1h: ['1 小时后', 'In 1h'],
  customTime: ['自定义时间', 'Custom time'],
  emptyQueue: ['没有待发送的消息', 'No pending messages'],
  sendNow: ['立即发送', 'Send Now'],
  cancelBtn: ['取消', 'Cancel'],
  confirmBtn: ['定时发送', 'Schedule'],
  notStored: ['无法保存，请重试', 'Could not be stored. Please try again.'],
  onlyWhileOpen: [
    '只在应用打开时发送；错过的会在下次打开时补发。',
    'Sent only while the app is open. What falls due meanwhile leaves the next time you open it.',
  ],
} satisfies Rows;
