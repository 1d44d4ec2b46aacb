import { useT } from '../foundation/LocaleProvider';
import { classes } from './classes';
import styles from './PresenceDot.module.css';

/** The dot on an avatar that says that this person is online. */
export function PresenceDot({ size, className }: { size: number; className?: string }) {
  const t = useT();
  return (
    <span
      role="img"
      aria-label={t('ui.online')}
      className={classes(styles.dot, className)}
      style={{ width: size, height: size }}
    />
  );
}
