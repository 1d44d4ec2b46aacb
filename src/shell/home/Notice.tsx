import type { ReactNode } from 'react';
import styles from './Notice.module.css';

/** Stands above the screens and moves them down. */
export const Notice = ({ children }: { children: ReactNode }) => <div className={styles.notice}>{children}</div>;
