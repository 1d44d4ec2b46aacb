import type { Rows } from './rows';

/** The dot that shows the connection. */
export const conn = {
  ok: ['已连接', 'Connected'],
  bad: ['连接失败', 'Connection failed'],
  wait: ['正在连接', 'Connecting'],
} satisfies Rows;
