import type { Rows } from '../rows';

/** The phone's background connection. */
export const keepAlive = {
  title: ['后台保活通道', 'Background Keep-Alive Channel'],
  desc: ['保持低功耗加密连接，锁屏时也能提醒你', 'Maintains low-power encrypted connection for lockscreen alerts'],
  statusRunning: ['运行中', 'Running'],
  statusStopped: ['已停止', 'Stopped'],
} satisfies Rows;
