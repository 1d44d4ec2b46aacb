import styles from './Highlight.module.css';

/** Marks every place where `query` stands in `text`, whatever the case. */
export function Highlight({ text, query }: { text: string; query: string }) {
  const wanted = query.trim();
  if (!wanted) return text;
  const parts = text.split(new RegExp(`(${wanted.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')})`, 'giu'));
  // Every second part is a hit.
  return parts.map((part, index) =>
    index % 2 ? (
      <mark key={index} className={styles.hit}>
        {part}
      </mark>
    ) : (
      part
    ),
  );
}
