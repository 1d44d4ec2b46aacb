import type { Rows } from './rows';

/** The notice on a phone held sideways. */
export const shell = {
  rotateTitle: ['请竖屏使用', 'Use portrait mode'],
  rotateBody: [
    'Halvex 专为竖屏设计，请把手机转正后继续。',
    'Halvex is built for portrait. Rotate your phone upright to continue.',
  ],
} satisfies Rows;
