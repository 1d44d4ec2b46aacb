/** What came of a backup, above or below its form. */

import { useT } from '../../foundation/LocaleProvider';
import type { TextKey } from '../../foundation/texts/catalogs';
import type { TextParams } from '../../foundation/translate';
import { Banner } from '../../ui';

/** As a key, so that it follows the language. `text` is already a sentence for the user. */
export type NoticeText = { tone: 'success' | 'danger' | 'info' } & (
  | { key: TextKey; params?: TextParams }
  | { text: string }
);

export function Notice({ notice }: { notice: NoticeText | null }) {
  const t = useT();
  if (!notice) return null;
  return <Banner tone={notice.tone}>{'text' in notice ? notice.text : t(notice.key, notice.params)}</Banner>;
}

export const done = (key: TextKey, params?: TextParams): NoticeText => ({ tone: 'success', key, params });
export const failed = (key: TextKey): NoticeText => ({ tone: 'danger', key });
