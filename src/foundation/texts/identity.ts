import type { Rows } from './rows';

/** The default names of people who have not chosen one. */
export const identity = {
  defaultNick: ['新用户', 'QuorUser'],
  defaultNickSuffix: ['新用户-{code}', 'QuorUser-{code}'],
} satisfies Rows;
