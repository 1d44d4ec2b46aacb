/** Shows the result of a backup or restore next to its form. */
import { useCallback, useEffect, useRef, useState } from 'react';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import type { TextKey } from '../../foundation/texts/catalogs';
import { type TextParams, translate } from '../../foundation/translate';
import { Banner } from '../../ui';

/** `key` is translated when the notice is drawn, so that it follows the app's language. `text` is already translated. */
export type NoticeText = { tone: 'success' | 'danger' | 'info' } & (
  | { key: TextKey; params?: TextParams }
  | { text: string }
);

export function Notice({ notice }: { notice: NoticeText | null }) {
  const t = useT();
  const place = useRef<HTMLDivElement>(null);
  // Scroll to the notice, because in a long form it may be outside the visible part.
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

/**
 * Shows the result of a backup or restore in its form. If the user has closed the form meanwhile, the result is shown as a toast, unless
 * they have also signed out.
 */
export function useNotice() {
  const services = useServices();
  const [notice, setNotice] = useState<NoticeText | null>(null);
  const isLeft = useRef(false);
  useEffect(() => {
    isLeft.current = false;
    return () => {
      isLeft.current = true;
    };
  }, []);
  const tell = useCallback(
    (next: NoticeText | null) => {
      if (!isLeft.current) setNotice(next);
      else if (next && services.session) services.toast('text' in next ? next.text : translate(next.key, next.params));
    },
    [services],
  );
  return [notice, tell] as const;
}

export const done = (key: TextKey, params?: TextParams): NoticeText => ({ tone: 'success', key, params });
export const failed = (key: TextKey): NoticeText => ({ tone: 'danger', key });
