import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../foundation/LocaleProvider';
import styles from './Chip.module.css';

export type ChipProps = {
  children: ReactNode;
  icon?: ReactNode;
  /** For a chip that filters a list or chooses something: whether it is selected. Screen readers then say so. */
  selected?: boolean;
  onPress?(): void;
  onRemove?(): void;
};

export function Chip({ children, icon, selected, onPress, onRemove }: ChipProps) {
  const t = useT();
  return (
    <span className={styles.chip} data-selected={selected || undefined}>
      <button type="button" className={styles.main} aria-pressed={selected} onClick={onPress} disabled={!onPress}>
        {icon}
        {children}
      </button>
      {onRemove && (
        <button type="button" className={styles.remove} aria-label={t('ui.remove')} onClick={onRemove}>
          <X size={14} />
        </button>
      )}
    </span>
  );
}
