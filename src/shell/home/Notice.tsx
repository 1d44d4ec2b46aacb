import type { ReactNode } from 'react';
import styles from './Notice.module.css';

/** A notice above all screens. It moves them down instead of covering them. */
export const Notice = ({ children }: { children: ReactNode }) => <div className={styles.notice}>{children}</div>;
