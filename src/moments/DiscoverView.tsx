import { Aperture, ChevronRight, ShieldCheck } from 'lucide-react';
import { Haptics } from '../device/haptics';
import { useApp, useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { openSheet } from '../foundation/sheets';
import { CountBadge } from '../ui';
import styles from './DiscoverView.module.css';
import { getUnreadCount } from './momentsState';

/** The content of the Discover tab: a button that opens the feed. */
export function DiscoverView() {
  const t = useT();
  const store = useStore();
  const unread = useApp(getUnreadCount);
  return (
    <>
      <p className={styles.badge}>
        <ShieldCheck size={16} aria-hidden="true" />
        {t('discover.securityBadge')}
      </p>
      <button
        type="button"
        className={styles.card}
        onClick={() => {
          Haptics.trigger('light');
          openSheet(store, 'moments', {});
        }}
      >
        <span className={styles.mark} aria-hidden="true">
          <Aperture size={26} />
        </span>
        <span className={styles.text}>
          <span className={styles.name}>{t('discover.moments')}</span>
          <span className={styles.second}>{t('discover.momentsDesc')}</span>
        </span>
        <CountBadge count={unread} />
        <ChevronRight size={18} className={styles.chevron} aria-hidden="true" />
      </button>
    </>
  );
}
