import type { Rows } from './rows';

/** Texts that say when a person was last online. */
export const presence = {
  online: ['在线', 'Online'],
  withinHour: ['1 小时内', 'Within 1h'],
  today: ['今天', 'Today'],
  within3d: ['3 天内', 'Within 3 days'],
} satisfies Rows;
