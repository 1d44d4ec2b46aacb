import { useState } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import { clockTimeLabel } from '../../messaging/wording/timeLabels';
import { messageContent } from '../../protocol/messageContent';
import styles from './EditHistory.module.css';
import { FloatingPanel } from './FloatingPanel';

/** The mark of an edited message. It shows the former texts when there are any. */
export function EditHistory({ message: { editHistory, isSelf } }: { message: ChatMessage }) {
  const t = useT();
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  if (!editHistory?.length) return <span>{t('msg.edited')}</span>;
  return (
    <>
      <button
        type="button"
        className={styles.mark}
        title={t('msg.viewEditHistory')}
        aria-expanded={anchor !== null}
        tabIndex={-1}
        onClick={({ currentTarget }) => setAnchor(anchor ? null : currentTarget)}
      >
        {t('msg.edited')}
      </button>
      {anchor && (
        <FloatingPanel
          label={t('msg.editHistoryTitle')}
          anchor={anchor}
          className={styles.panel}
          style={besides(anchor, isSelf)}
          onClose={() => setAnchor(null)}
        >
          <p className={styles.title}>{t('msg.editHistoryTitle')}</p>
          <ol className={styles.entries}>
            {editHistory.map((entry, index) => (
              <li key={index}>
                <span className={styles.when}>{`#${index + 1} · ${clockTimeLabel(entry.editedAt)}`}</span>
                {messageContent(entry).body}
              </li>
            ))}
          </ol>
        </FloatingPanel>
      )}
    </>
  );
}

const GAP_PX = 8;
const HEIGHT_PX = 212;

/** Above the mark, on the bubble's side; below it when the window has no room above. */
function besides(anchor: HTMLElement, isSelf: boolean) {
  const { top, bottom, left, right } = anchor.getBoundingClientRect();
  return {
    ...(top > HEIGHT_PX ? { bottom: innerHeight - top + GAP_PX } : { top: bottom + GAP_PX }),
    ...(isSelf ? { right: Math.max(GAP_PX, innerWidth - right - 40) } : { left: Math.max(GAP_PX, left - 40) }),
  };
}
