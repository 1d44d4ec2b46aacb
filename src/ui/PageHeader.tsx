import { ChevronLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from './IconButton';
import styles from './PageHeader.module.css';

export type PageHeaderProps = {
  title: ReactNode;
  /** Small icons after the page's title. */
  marks?: ReactNode;
  /** A second line under the page's title. It may contain buttons. */
  second?: ReactNode;
  avatar?: ReactNode;
  onBack?(): void;
  /** Called when the user taps the title or avatar. */
  onPress?(): void;
  /** Explains on hover what a tap on the title does. */
  pressHint?: string;
  /** Icon buttons to the right of the page's title. */
  actions?: ReactNode;
  /** Content below the header bar, such as a search field or banners. */
  children?: ReactNode;
};

/** The top of a screen. Without `onBack`, it shows the large title of a tab. */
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
