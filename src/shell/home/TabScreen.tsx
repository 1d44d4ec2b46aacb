import type { ReactNode } from 'react';
import { PageHeader } from '../../ui';
import { ConnectionStatus } from './ConnectionStatus';
import styles from './TabScreen.module.css';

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
export const TabScreen = ({ title, actions, search, page, cards, children }: TabScreenProps) => (
  <div className={styles.tab}>
    <PageHeader title={title} marks={<ConnectionStatus />} actions={actions}>
      {search && <div className={styles.search}>{search}</div>}
    </PageHeader>
    <main key={page} className={styles.page} data-cards={cards || undefined}>
      {children}
    </main>
  </div>
);
