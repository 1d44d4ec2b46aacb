import { useT } from '../../foundation/LocaleProvider';
import styles from './transfer.module.css';

/** Says how many friends are in the QR code if not all of them fitted. */
export function CodeCapacityNote({ carried, left }: { carried: number; left: number }) {
  const t = useT();
  if (!left) return null;
  return <p className={styles.hint}>{t('account.codeRoom', { n: String(carried) })}</p>;
}
