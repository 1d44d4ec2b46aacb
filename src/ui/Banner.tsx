import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../foundation/LocaleProvider';
import styles from './Banner.module.css';

export type BannerTone = 'info' | 'success' | 'warning' | 'danger';

export type BannerProps = {
  tone?: BannerTone;
  /** An icon to show instead of the usual one. By default, the banner's `tone` decides which icon it has. */
  icon?: ReactNode;
  title?: ReactNode;
  children?: ReactNode;
  action?: { label: string; onPress(): void };
  onClose?(): void;
  /** Whether the banner reaches from one edge of the screen to the other. It then has no rounded corners. */
  wide?: boolean;
};

const icons: Record<BannerTone, ReactNode> = {
  info: <Info size={20} />,
  success: <CircleCheck size={20} />,
  warning: <TriangleAlert size={20} />,
  danger: <CircleAlert size={20} />,
};

/** A notice between other parts of the page. It moves the content below it down instead of covering it. */
export function Banner({ tone = 'info', icon = icons[tone], title, children, action, onClose, wide }: BannerProps) {
  const t = useT();
  const button = action && (
    <button type="button" className={styles.action} onClick={action.onPress}>
      {action.label}
    </button>
  );
  // If the banner has both a title and a text, a phone has no room for the button beside them, so the button goes below.
  const isLong = Boolean(title && children);
  return (
    <div className={styles.banner} data-tone={tone} data-wide={wide} role={tone === 'danger' ? 'alert' : 'status'}>
      <span className={styles.icon}>{icon}</span>
      <div className={styles.text}>
        {title && <strong>{title}</strong>}
        {children && <div>{children}</div>}
        {isLong && button}
      </div>
      {!isLong && button}
      {onClose && (
        <button type="button" className={styles.close} aria-label={t('common.close')} onClick={onClose}>
          <X size={18} />
        </button>
      )}
    </div>
  );
}
