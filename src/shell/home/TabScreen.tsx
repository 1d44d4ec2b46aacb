import type { ReactNode } from 'react';
import { PageHeader } from '../../ui';
import { ConnectionMark, ConnectionStatus } from './ConnectionStatus';
import styles from './TabScreen.module.css';
import { useIsWide } from './useIsWide';

type TabScreenProps = {
  title: string;
  actions?: ReactNode;
  /** Stays in sight under the title. */
  search?: ReactNode;
  /** Another page begins at its top. */
  page?: string;
  /** The page is made of cards, not of rows. */
  cards?: boolean;
  children: ReactNode;
};

/** What the tabs have in common: a title with the state of the connection, and a page that scrolls under it. */
export function TabScreen({ title, actions, search, page, cards, children }: TabScreenProps) {
  // Beside a conversation, that is what the page is about.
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
