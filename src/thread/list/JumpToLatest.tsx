import { ChevronDown } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useT } from '../../foundation/LocaleProvider';
import styles from './JumpToLatest.module.css';

const MAX_SHOWN_NEW_MESSAGE_COUNT = 99;

/** The button that scrolls to the newest message. It appears over the message list when the reader has scrolled up. */
export function JumpToLatest({ pendingBelow, onPress }: { pendingBelow: number; onPress(): void }) {
  const t = useT();
  const shown = pendingBelow > MAX_SHOWN_NEW_MESSAGE_COUNT ? `${MAX_SHOWN_NEW_MESSAGE_COUNT}+` : pendingBelow;
  return (
    <button
      type="button"
      className={styles.button}
      data-new={pendingBelow > 0 || undefined}
      aria-label={pendingBelow > 0 ? t('thread.jumpBottomPending', { n: pendingBelow }) : t('thread.jumpBottom')}
      onClick={() => {
        Haptics.light();
        onPress();
      }}
    >
      {pendingBelow > 0 && t('thread.newBelow', { n: shown })}
      <ChevronDown size={22} aria-hidden="true" />
    </button>
  );
}
