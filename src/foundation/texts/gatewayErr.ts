import type { Rows } from './rows';

/** What went wrong on the way to the server. */
export const gatewayErr = {
  noProxyChannel: ['没有可用的跨窗口连接', 'No cross-tab gateway channel'],
  proxyTimeout: ['主窗口转发超时', 'Main-window gateway proxy timed out'],
  offline: ['未连接', 'Not connected'],
  uploadTimeout: ['上传超时', 'Upload timed out'],
} satisfies Rows;
