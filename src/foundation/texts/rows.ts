/** A text in Chinese and English. `translate` replaces the words in braces, which have to be the same in both languages. */
export type Row = readonly [zh: string, en: string];

/** The texts of one screen or area, by key. */
export type Rows = Readonly<Record<string, Row>>;
