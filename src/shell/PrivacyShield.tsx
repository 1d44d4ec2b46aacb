import { Lock, ShieldCheck } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useT } from '../foundation/LocaleProvider';
import styles from './PrivacyShield.module.css';

/** Windows that open in front give the focus back and forth within this time. */
const HIDE_DELAY_MS = 160;

/** Covers the app while nobody should look at it: in the phone's list of apps, and behind other windows. */
export function PrivacyShield() {
  const t = useT();
  const [isShown, setShown] = useState(false);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = () => {
      clearTimeout(timer);
      setShown(true);
    };
    const hide = () => {
      clearTimeout(timer);
      timer = setTimeout(() => setShown(false), HIDE_DELAY_MS);
    };
    const follow = () => (document.hidden ? show() : hide());
    document.addEventListener('visibilitychange', follow);
    addEventListener('blur', show);
    addEventListener('focus', hide);
    return () => {
      clearTimeout(timer);
      document.removeEventListener('visibilitychange', follow);
      removeEventListener('blur', show);
      removeEventListener('focus', hide);
    };
  }, []);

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
