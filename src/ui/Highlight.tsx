import { highlightSegments } from '../foundation/highlightSegments';
import styles from './Highlight.module.css';

type HighlightProps = {
  text: string;
  query: string;
  /** A longer text is cut, around the first hit. */
  maxLength?: number;
};

/** Marks every place where `query` stands in `text`, whatever the case. */
export const Highlight = ({ text, query, maxLength = Number.POSITIVE_INFINITY }: HighlightProps) =>
  highlightSegments(text, query, maxLength).map((segment, index) =>
    segment.isMatch ? (
      <mark key={index} className={styles.hit}>
        {segment.text}
      </mark>
    ) : (
      segment.text
    ),
  );
