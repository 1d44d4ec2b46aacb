import { ChevronLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from './IconButton';
import styles from './PageHeader.module.css';

export type PageHeaderProps = {
  title: ReactNode;
  /** Small icons after the page's title, for example for a muted chat. */
  marks?: ReactNode;
  /** A second line of text under the page's title. It may contain buttons. */
  second?: ReactNode;
  avatar?: ReactNode;
  onBack?(): void;
  /** Called when the user taps the title or the avatar in the page's header. */
  onPress?(): void;
  /** Says what a tap on the page's title does. The text appears when the mouse is over the title. */
  pressHint?: string;
  /** Icon buttons to the right of the page's title. */
  actions?: ReactNode;
  /** Content below the page's title and buttons, such as a search field or banners. */
  children?: ReactNode;
};

/** The header of a screen. Without `onBack`, the screen is one of the app's tabs, and its header has a large title. */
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
