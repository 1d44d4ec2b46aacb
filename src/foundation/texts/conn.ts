import type { Rows } from './rows';

/** Texts for the dot that shows the state of the connection to the gateway. */
export const conn = {
  ok: ['已连接', 'Connected'],
  bad: ['连接失败', 'Connection failed'],
  wait: ['正在连接', 'Connecting'],
} satisfies Rows;
