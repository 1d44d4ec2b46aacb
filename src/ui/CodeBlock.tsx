import { Copy } from 'lucide-react';
import { useT } from '../foundation/LocaleProvider';
import styles from './CodeBlock.module.css';
import { IconButton } from './IconButton';

export type CodeBlockProps = {
  /** A text of which every character matters, such as a DID, a key or a diagnostic log. */
  children: string;
  onCopy?(): void;
};

export function CodeBlock({ children, onCopy }: CodeBlockProps) {
  const t = useT();
  return (
    <div className={styles.block}>
      <code className={styles.code}>{children}</code>
      {onCopy && (
        <IconButton label={t('common.copy')} onClick={onCopy}>
          <Copy size={18} />
        </IconButton>
      )}
    </div>
  );
}
