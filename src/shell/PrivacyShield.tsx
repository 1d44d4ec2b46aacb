import { Lock, ShieldCheck } from 'lucide-react';
import { useEffect } from 'react';
import { useApp, useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import styles from './PrivacyShield.module.css';

/** Windows that open in front give the focus back and forth within this time. */
const HIDE_DELAY_MS = 160;

/** Covers the app while nobody should look at it: in the phone's list of apps, and behind other windows. */
export function PrivacyShield() {
  const t = useT();
  const store = useStore();
  const isShown = useApp((state) => state.isShielded);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = () => {
      clearTimeout(timer);
      store.set('isShielded', true);
    };
    const hide = () => {
      clearTimeout(timer);
      timer = setTimeout(() => store.set('isShielded', false), HIDE_DELAY_MS);
    };
    const follow = () => (document.hidden ? show() : hide());
    document.addEventListener('visibilitychange', follow);
    addEventListener('blur', show);
    addEventListener('focus', hide);
    return () => {
      clearTimeout(timer);
      store.set('isShielded', false);
      document.removeEventListener('visibilitychange', follow);
      removeEventListener('blur', show);
      removeEventListener('focus', hide);
    };
  }, [store]);

  if (!isShown) return null;
  return (
    <div className={styles.shield} aria-hidden="true">
      <ShieldCheck size={56} />
      <strong>Halvex</strong>
      <span className={styles.caption}>
        <Lock size={14} /> {t('app.privacyShieldActive')}
      </span>
    </div>
  );
}
