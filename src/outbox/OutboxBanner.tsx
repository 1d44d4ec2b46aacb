import { ChevronRight, Clock } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../device/haptics';
import { useApp, useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { openSheet } from '../foundation/sheets';
import { selectWaitingCount } from '../messaging/selectWaitingCount';
import styles from './OutboxBanner.module.css';

/** If messages have been waiting to be sent for this long, a banner says so. Most messages are sent sooner. */
const OUTBOX_BANNER_DELAY_MS = 3_000;

/** A banner with the number of messages that wait to be sent. A tap on it opens their list. */
export function OutboxBanner() {
  const t = useT();
  const store = useStore();
  const count = useApp(selectWaitingCount);
  const hasAny = count > 0;
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    if (!hasAny) return;
    const timer = setTimeout(() => setLong(true), OUTBOX_BANNER_DELAY_MS);
    return () => {
      clearTimeout(timer);
      setLong(false);
    };
  }, [hasAny]);
  if (!hasAny || !isLong) return null;

  function open() {
    Haptics.light();
    openSheet(store, 'outbox', {});
  }
  return (
    <div role="status">
      <button type="button" className={styles.banner} onClick={open}>
        <Clock size={18} aria-hidden="true" />
        <span>{t('outbox.bannerSummary', { n: count })}</span>
        <ChevronRight size={18} aria-hidden="true" />
      </button>
    </div>
  );
}
