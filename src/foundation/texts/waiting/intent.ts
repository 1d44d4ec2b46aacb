import type { Rows } from '../rows';

/** A card that offers an action. */
export const intent = {
  actionIgnore: ['忽略', 'Ignore'],
} satisfies Rows;
