/** Posts, comments and notices have ids of this form. */
export const newMomentId = (kind: 'mom' | 'cmt' | 'ntc', at: number): string =>
  `${kind}_${at}_${Math.random().toString(36).slice(2, 7)}`;
