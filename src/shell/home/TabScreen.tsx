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
  /** A name for what this tab of the app shows, such as "search". When the name changes, the tab scrolls to its top. */
  page?: string;
  /** Whether the page below the title consists of cards, as in the Discover tab, and not of a list. */
  cards?: boolean;
  children: ReactNode;
};

/** The layout of every tab of the app: a title with the state of the connection, and a page that scrolls below it. */
export function TabScreen({ title, actions, search, page, cards, children }: TabScreenProps) {
  // In a wide window, the open conversation is shown beside this tab of the app. Then screen readers treat the conversation as the `main`
  // region, and the tab as an ordinary one.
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
