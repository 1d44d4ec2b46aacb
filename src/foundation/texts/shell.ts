import type { Rows } from './rows';

/** Texts of notices above all screens: that the phone should be held upright, and that the disk is full. */
export const shell = {
  rotateTitle: ['请竖屏使用', 'Use portrait mode'],
  rotateBody: [
    'Halvex 专为竖屏设计，请把手机转正后继续。',
    'Halvex is built for portrait. Rotate your phone upright to continue.',
  ],
  diskFull: ['本设备空间已满', 'This device is full'],
  diskFullBody: [
    '请腾出空间。无法保存的新消息会留在网关，直到有空间为止。',
    'Please make room. New messages that cannot be saved wait at the gateway until then.',
  ],
  makeRoom: ['腾出空间', 'Make room'],
} satisfies Rows;
