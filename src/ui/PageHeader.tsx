import { ChevronLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from './IconButton';
import styles from './PageHeader.module.css';

export type PageHeaderProps = {
  title: ReactNode;
  /** Small icons after the title. */
  marks?: ReactNode;
  second?: ReactNode;
  avatar?: ReactNode;
  onBack?(): void;
  /** A tap on title and avatar. */
  onPress?(): void;
  /** What that tap does. */
  pressHint?: string;
  /** Icon buttons at the right. */
  actions?: ReactNode;
  /** Stacked under the bar: a search field, banners. */
  children?: ReactNode;
};

/** The top of a screen. Without `onBack` it is the large title of a tab. */
export function PageHeader({
  title,
  marks,
  second,
  avatar,
  onBack,
  onPress,
  pressHint,
  actions,
  children,
}: PageHeaderProps) {
  const t = useT();
  const heading = (
    <>
      {avatar}
      <span className={styles.text}>
        <span className={styles.first}>
          <span className={styles.title}>{title}</span>
          {marks}
        </span>
        {second && <span className={styles.second}>{second}</span>}
      </span>
    </>
  );
  return (
    <header className={styles.header} data-root={onBack ? undefined : true}>
      <div className={styles.bar}>
        {onBack && (
          <IconButton label={t('ui.back')} onClick={onBack}>
            <ChevronLeft size={26} />
          </IconButton>
        )}
        <h1 className={styles.heading}>
          {onPress ? (
            <button type="button" className={styles.press} title={pressHint} onClick={onPress}>
              {heading}
            </button>
          ) : (
            heading
          )}
        </h1>
        {actions && <div className={styles.actions}>{actions}</div>}
      </div>
      {children}
    </header>
  );
}
