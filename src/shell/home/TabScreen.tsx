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
  children: ReactNode;
};

/** What the tabs have in common: a title with the state of the connection, and a page that scrolls under it. */
export const TabScreen = ({ title, actions, search, page, children }: TabScreenProps) => (
  <div className={styles.tab}>
    <PageHeader title={title} marks={<ConnectionStatus />} actions={actions}>
      {search && <div className={styles.search}>{search}</div>}
    </PageHeader>
    <main key={page} className={styles.page}>
      {children}
    </main>
  </div>
);
