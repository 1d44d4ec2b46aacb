/** One text in both languages. Words in braces are filled in by `translate`; both languages name the same ones. */
export type Row = readonly [zh: string, en: string];

/** The texts of one screen or area: each file beside this one holds one such table. */
export type Rows = Readonly<Record<string, Row>>;
