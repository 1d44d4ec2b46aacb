import { useT } from '../foundation/LocaleProvider';
import { classes } from './classes';
import styles from './PresenceDot.module.css';

/** Beside or on an avatar. Someone who is offline has no dot. */
export function PresenceDot({ online, size = 10, className }: { online: boolean; size?: number; className?: string }) {
  const t = useT();
  if (!online) return null;
  return (
    <span
      role="img"
      aria-label={t('ui.online')}
      className={classes(styles.dot, className)}
      style={{ width: size, height: size }}
    />
  );
}
