import { useT } from '../../foundation/LocaleProvider';
import styles from './transfer.module.css';

/** A code that a camera can read has room for a few friends only. */
export function CodeRoom({ carried, left }: { carried: number; left: number }) {
  const t = useT();
  if (!left) return null;
  return <p className={styles.hint}>{t('account.codeRoom', { n: String(carried) })}</p>;
}
