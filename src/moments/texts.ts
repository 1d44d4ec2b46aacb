import type { Rows } from '../foundation/texts/rows';

/** The feed, its composer and what is told of it. */
export const momentsTexts = {
  noRoom: ['此设备的存储空间不足，未发表', 'This device has no room left, so nothing was posted'],
  photoNeedsNetwork: ['网络未连接，图片上传失败，请稍后重试', 'Gateway offline, failed to upload photo'],
} satisfies Rows;
