import type { Rows } from '../rows';

/** Large files that go straight from one device to the other. */
export const p2pFile = {
  title: ['大文件极速安全发送', 'Send a large file'],
  subtitle: ['端到端加密 · 原画无损直传', 'End-to-end encrypted · original quality'],
  size: ['文件大小: {size}', 'File size: {size}'],
  noteTitle: ['智能双通道极速直连', 'Takes the fastest way'],
  note: [
    '已为您启用大文件智能加速通道：同一 Wi-Fi 下优先近场面对面极速直传，跨公网自动多层加密直达，不限文件大小，保护隐私与原画品质。',
    'On the same Wi-Fi the file goes directly from device to device, otherwise encrypted over the internet. Any size, in its original quality.',
  ],
  send: ['确认发送', 'Send'],
  preparing: ['正在加密准备中...', 'Encrypting…'],
  lossless: ['无损原件', 'Original'],
  direct: ['极速直传通道', 'Direct transfer'],
  sent: ['已发送', 'Sent'],
  waiting: ['待接收', 'Not received yet'],
  receiving: ['正在极速接收中...', 'Receiving…'],
  receive: ['接收并保存', 'Receive and save'],
  open: ['接收完成 · 点击打开', 'Received · tap to open'],
  timeout: ['传输超时，请重试', 'The transfer timed out. Please try again'],
} satisfies Rows;
