/** What came of a backup, above or below its form. */
import { useEffect, useRef } from 'react';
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
  const place = useRef<HTMLDivElement>(null);
  // A long form may have left no room for it in sight.
  useEffect(() => {
    if (notice) place.current?.scrollIntoView({ block: 'nearest' });
  }, [notice]);
  if (!notice) return null;
  return (
    <div ref={place}>
      <Banner tone={notice.tone}>{'text' in notice ? notice.text : t(notice.key, notice.params)}</Banner>
    </div>
  );
}

export const done = (key: TextKey, params?: TextParams): NoticeText => ({ tone: 'success', key, params });
export const failed = (key: TextKey): NoticeText => ({ tone: 'danger', key });
