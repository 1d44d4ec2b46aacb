import type { Rows } from '../rows';

/** Finding the own position. */
export const location = {
  busy: ['正在获取当前位置，请稍候…', 'Still finding your location, one moment…'],
  started: ['正在获取当前位置…', 'Finding your location…'],
} satisfies Rows;
