import type { Rows } from './rows';

/** Texts of the banner that is shown while the gateway is under maintenance. */
export const maintenance = {
  title: ['系统维护中：', 'Maintenance:'],
  body: [
    '节点与链上通道正在进行例行升级优化，部分出纳与跟单功能暂受限制。',
    'Our servers are being upgraded. Some payment features are limited for now.',
  ],
} satisfies Rows;
