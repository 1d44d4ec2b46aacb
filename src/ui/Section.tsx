import type { ReactNode } from 'react';
import styles from './Section.module.css';

export type SectionProps = { title?: ReactNode; hint?: ReactNode; children: ReactNode };

/** A card with rows that belong together. It can have a heading above it and an explanation below it. */
export const Section = ({ title, hint, children }: SectionProps) => (
  <section className={styles.section}>
    {title && <h2 className={styles.title}>{title}</h2>}
    <div className={styles.card}>{children}</div>
    {hint && <p className={styles.hint}>{hint}</p>}
  </section>
);
