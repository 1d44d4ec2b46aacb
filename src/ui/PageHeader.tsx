import { ChevronLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from './IconButton';
import styles from './PageHeader.module.css';

export type PageHeaderProps = {
  title: ReactNode;
  /** Small icons after the title. */
  marks?: ReactNode;
  /** May hold buttons of its own. */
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
  const first = (
    <>
      <span className={styles.title}>{title}</span>
      {marks}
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
        <div className={styles.heading}>
          {avatar}
          <div className={styles.text}>
            <h1 className={styles.first}>
              {onPress ? (
                <button type="button" className={styles.press} title={pressHint} onClick={onPress}>
                  {first}
                </button>
              ) : (
                first
              )}
            </h1>
            {second && <div className={styles.second}>{second}</div>}
          </div>
        </div>
        {actions && <div className={styles.actions}>{actions}</div>}
      </div>
      {children}
    </header>
  );
}
