import { useState } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import { clockTimeLabel } from '../../messaging/wording/timeLabels';
import { messageContent } from '../../protocol/messageContent';
import styles from './EditHistory.module.css';
import { FloatingPanel } from './FloatingPanel';

/** The mark "edited" at a message. If the device knows former versions of the message, a click on the mark shows them. */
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
          style={panelPlace(anchor, isSelf)}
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

const GAP_BETWEEN_EDIT_HISTORY_AND_BUTTON_PX = 8;
const OPEN_EDIT_HISTORY_ABOVE_IF_SPACE_EXCEEDS_PX = 212;

/** Places the list of a message's former versions above the mark "edited", or below it if there is no room above. */
function panelPlace(anchor: HTMLElement, isSelf: boolean) {
  const { top, bottom, left, right } = anchor.getBoundingClientRect();
  return {
    ...(top > OPEN_EDIT_HISTORY_ABOVE_IF_SPACE_EXCEEDS_PX
      ? { bottom: innerHeight - top + GAP_BETWEEN_EDIT_HISTORY_AND_BUTTON_PX }
      : { top: bottom + GAP_BETWEEN_EDIT_HISTORY_AND_BUTTON_PX }),
    ...(isSelf
      ? { right: Math.max(GAP_BETWEEN_EDIT_HISTORY_AND_BUTTON_PX, innerWidth - right - 40) }
      : { left: Math.max(GAP_BETWEEN_EDIT_HISTORY_AND_BUTTON_PX, left - 40) }),
  };
}
