import type { Rows } from '../../foundation/texts/rows';

/** The texts for sending large files from device to device. */
export const p2pFileTexts = {
  title: ['大文件极速安全发送', 'Send a large file'],
  subtitle: ['端到端加密 · 原画无损直传', 'End-to-end encrypted · original quality'],
  size: ['文件大小: {size}', 'File size: {size}'],
  noteTitle: ['智能双通道极速直连', 'Takes the fastest way'],
  note: [
    '已为您启用大文件智能加速通道：同一 Wi-Fi 下优先近场面对面极速直传，跨公网自动多层加密直达，不限文件大小，保护隐私与原画品质。',
    'On the same Wi-Fi the file goes directly from device to device, otherwise encrypted over the internet. Any size, in its original quality.',
  ],
  stayOpen: [
    '文件不会存放在服务器上：请保持应用打开，直到对方接收完成。',
    'No server keeps the file: leave the app open until it has arrived.',
  ],
  send: ['确认发送', 'Send'],
  preparing: ['正在加密准备中...', 'Encrypting…'],
  lossless: ['无损原件', 'Original'],
  direct: ['极速直传通道', 'Direct transfer'],
  sent: ['已发送', 'Sent'],
  leaving: ['对方正在接收，请保持应用打开', 'On its way: leave the app open'],
  arrived: ['对方已接收完成', 'It has arrived'],
  arrivedAt: ['{n} 人已接收完成', 'Received by {n}'],
  gone: [
    '应用已重新打开过：如果对方还没有收到，请重新发送此文件',
    'The app was closed since. If the file has not arrived yet, send it again',
  ],
  sendAgain: ['重新选择文件', 'Choose the file again'],
  waiting: ['待接收', 'Not received yet'],
  receiving: ['正在极速接收中...', 'Receiving…'],
  timeLeft: ['剩余 {time}', '{time} left'],
  pause: ['暂停', 'Pause'],
  paused: ['已暂停', 'Paused'],
  canceled: ['对方已停止传输', 'The other side has stopped the transfer'],
  assembling: ['正在校验文件...', 'Checking the file…'],
  receive: ['接收并保存', 'Receive and save'],
  open: ['接收完成 · 点击打开', 'Received · tap to open'],
  timeout: [
    '传输超时，请重试。对方可能不在线或已关闭应用',
    'The transfer timed out. Please try again: the sender may be away or have closed the app',
  ],
  damaged: ['文件校验未通过，请重试', 'The file arrived damaged. Please try again'],
  otherOffer: ['此文件已重新发送，请使用最新的一条', 'This file was sent again. Please use the latest message'],
  notStored: ['无法保存收到的内容，请重试', 'What arrived could not be stored. Please try again'],
  noRoom: ['本设备空间不足：接收此文件需要 {size}', 'Not enough room on this device: this file needs {size}'],
} satisfies Rows;
