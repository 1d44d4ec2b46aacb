import type { ReactNode } from 'react';
import { PageHeader } from '../../ui';
import { ConnectionMark, ConnectionStatus } from './ConnectionStatus';
import styles from './TabScreen.module.css';
import { useIsWide } from './useIsWide';

type TabScreenProps = {
  title: string;
  actions?: ReactNode;
  /** The search field, which stays visible under the title while the page scrolls. */
  search?: ReactNode;
  /** The name of the page that the tab shows, such as "search". When it changes, the new page starts at its top. */
  page?: string;
  /** True if the tab shows cards instead of a list. */
  cards?: boolean;
  children: ReactNode;
};

/** The layout of every tab: a title with the state of the connection, and a page that scrolls below it. */
export function TabScreen({ title, actions, search, page, cards, children }: TabScreenProps) {
  // In two columns, the open conversation is the `main` region for screen readers, and the tab beside it is an ordinary region.
  const role = useIsWide() ? 'region' : 'main';
  return (
    <div className={styles.tab}>
      <PageHeader title={title} marks={<ConnectionMark />} second={<ConnectionStatus />} actions={actions}>
        {search && <div className={styles.search}>{search}</div>}
      </PageHeader>
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: both are landmarks, which have a name */}
      <div key={page} role={role} aria-label={title} className={styles.page} data-cards={cards || undefined}>
        {children}
      </div>
    </div>
  );
}
