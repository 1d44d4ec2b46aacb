import { highlightSegments } from '../foundation/highlightSegments';
import styles from './Highlight.module.css';

type HighlightProps = {
  text: string;
  query: string;
  /** The length of the longest text that is shown completely. If the text is longer, only the part around the first match is shown. */
  maxLength?: number;
};

/** Shows a text in which every occurrence of `query` is highlighted. Upper and lower case count as equal. */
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
