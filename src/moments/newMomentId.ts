/** Creates the id of a post, comment or notice. */
export const newMomentId = (kind: 'mom' | 'cmt' | 'ntc', at: number): string =>
  `${kind}_${at}_${Math.random().toString(36).slice(2, 7)}`;
