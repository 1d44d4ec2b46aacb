import type { Rows } from './rows';

/** Texts for errors of requests to the gateway. */
export const gatewayErr = {
  noProxyChannel: ['没有可用的跨窗口连接', 'No cross-tab gateway channel'],
  proxyTimeout: ['主窗口转发超时', 'Main-window gateway proxy timed out'],
  offline: ['未连接', 'Not connected'],
  ownFilesFull: [
    '你在网关上的文件空间已用完，旧文件过期后可重新发送',
    'Your room for files at this gateway is used up. Old files make room after a while: then send it again.',
  ],
  gatewayFull: ['网关的存储空间已满，请稍后重新发送', 'The gateway has no room left for files. Send it again later.'],
  uploadTimeout: ['上传超时', 'Upload timed out'],
} satisfies Rows;
