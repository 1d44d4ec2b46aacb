import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../foundation/LocaleProvider';
import styles from './Banner.module.css';

export type BannerTone = 'info' | 'success' | 'warning' | 'danger';

export type BannerProps = {
  tone?: BannerTone;
  /** An icon that replaces the usual one for the banner's tone. */
  icon?: ReactNode;
  title?: ReactNode;
  children?: ReactNode;
  action?: { label: string; onPress(): void };
  onClose?(): void;
  /** For a banner that reaches from one edge of the screen to the other, and needs no rounded corners. */
  wide?: boolean;
};

const icons: Record<BannerTone, ReactNode> = {
  info: <Info size={20} />,
  success: <CircleCheck size={20} />,
  warning: <TriangleAlert size={20} />,
  danger: <CircleAlert size={20} />,
};

/** A notice within the page. It pushes the content below it down and covers nothing. */
export function Banner({ tone = 'info', icon = icons[tone], title, children, action, onClose, wide }: BannerProps) {
  const t = useT();
  const button = action && (
    <button type="button" className={styles.action} onClick={action.onPress}>
      {action.label}
    </button>
  );
  // On a phone, there is no room for a button next to a title with a text.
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
