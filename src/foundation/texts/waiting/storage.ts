import type { Rows } from '../rows';

/** How full the device is, and clearing what can be loaded again. */
export const storage = {
  title: ['存储空间', 'Storage'],
  intro: [
    '清理只会删除可以重新下载的媒体，聊天记录和密钥会保留。',
    'Cleaning removes only media that can be downloaded again. Chats and keys stay.',
  ],
  used: ['已用 {used} / {quota}（{pct}%）', '{used} of {quota} used ({pct}%)'],
  mediaCache: ['媒体缓存：{n} 项，{bytes}', 'Media cache: {n} items, {bytes}'],
  critical: [
    '空间几乎已满，新消息可能无法保存，请立即清理。',
    'Almost full — new messages may not be saved. Clean up now.',
  ],
  warn: ['空间不足，建议清理媒体缓存。', 'Running low — clear the media cache.'],
  warn60: ['已用超过 60%，可以清理媒体缓存。', 'Over 60% used. You can clear the media cache.'],
  autoCleaned: ['已自动清理 {n} 项，释放 {bytes}', 'Cleaned up {n} items automatically and freed {bytes}'],
  cleaned: ['已清理 {n} 项，释放 {bytes}', 'Removed {n} items and freed {bytes}'],
  nothing: ['没有可清理的内容', 'Nothing to clean up'],
  persisted: ['浏览器不会自动清理这些数据', 'The browser will not clear this data by itself'],
  notPersisted: ['空间不足时，浏览器可能清理这些数据', 'The browser may clear this data when space runs low'],
  cleaning: ['正在清理…', 'Cleaning…'],
  cleanBtn: ['清理媒体缓存', 'Clear media cache'],
  requestPersist: ['请求长期保存', 'Keep my data'],
} satisfies Rows;
