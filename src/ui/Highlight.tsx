import { highlightSegments } from '../foundation/highlightSegments';
import styles from './Highlight.module.css';

type HighlightProps = {
  text: string;
  query: string;
  /** The longest text that is shown completely. Of a longer text, only the part around its first match is shown. */
  maxLength?: number;
};

/** Marks every occurrence of `query` in `text`, ignoring upper and lower case. */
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
