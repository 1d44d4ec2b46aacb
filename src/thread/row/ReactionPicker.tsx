/*
 * Lets the user choose one emoji in a floating panel, which reports the choice to its caller and
 * then closes. It starts with a short row of emojis, and a plus button unfolds a longer list below
 * it. The panel keeps no record of the choice: the caller passes in the current reaction and
 * decides what a second click on it means.
 */
import { Plus, X } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useT } from '../../foundation/LocaleProvider';
import { FloatingPanel } from './FloatingPanel';
import styles from './ReactionPicker.module.css';

export const PICKER_QUICK_REACTIONS = ['❤️', '👍', '🔥', '😂', '😮', '😢', '🙏', '🎉'] as const;
/**
 * Spreading a string splits it into code points, so each emoji here must be a single one. An emoji
 * such as ❤️, which has a variation selector, would fall apart into two entries, so it belongs in
 * an array like the one above.
 */
export const PICKER_MORE_REACTIONS = [...'👏💯🚀👀✨🥰😍🤔😎🤝💪🥳😭🤯💩🍻☕⚡💡💎🎯🏆🌟💖'] as const;

const REACTION_PICKER_SIDE_MARGIN_PX = 12;
/**
 * Used only to compute `left`; it does not set the panel's width. In a window 360 px wide, with
 * the anchor at 300, `left` is min(360 - 308 - 12, 280) = 40. At 320 px the first term is 0, so
 * the side margin of 12 wins.
 */
const REACTION_PICKER_WIDTH_PX = 308;

/** Places the list of reactions above the button that opened it, and always inside the window. */
const pickerPlace = (anchor: { top: number; left: number }, windowWidth: number, showsMore: boolean) => ({
  top: Math.max(10, anchor.top - (showsMore ? 220 : 54)),
  left: Math.max(
    REACTION_PICKER_SIDE_MARGIN_PX,
    Math.min(windowWidth - REACTION_PICKER_WIDTH_PX - REACTION_PICKER_SIDE_MARGIN_PX, anchor.left - 20),
  ),
});

export type ReactionPickerProps = {
  anchor: HTMLElement;
  /** The emoji with which the user has reacted to the message; empty if there is none. */
  currentReaction: string;
  onSelectEmoji(emoji: string): void;
  onClose(): void;
};

export function ReactionPicker({ anchor, currentReaction, onSelectEmoji, onClose }: ReactionPickerProps) {
  const t = useT();
  // Also moves the panel, because the longer list needs more room above the anchor. With the
  // anchor at 300, `top` goes from 246 to 80; with the anchor at 100, it goes from 46 to the
  // minimum of 10.
  const [showsMore, setShowsMore] = useState(false);
  const emojiButton = (emoji: string) => (
    <button
      key={emoji}
      type="button"
      className={styles.emoji}
      aria-pressed={emoji === currentReaction}
      onClick={() => {
        Haptics.medium();
        onSelectEmoji(emoji);
        onClose();
      }}
    >
      {emoji}
    </button>
  );

  return (
    <FloatingPanel
      label={t('thread.addReaction')}
      anchor={anchor}
      className={styles.picker}
      style={pickerPlace(anchor.getBoundingClientRect(), innerWidth, showsMore)}
      onClose={onClose}
    >
      <div className={styles.quick}>
        {PICKER_QUICK_REACTIONS.map(emojiButton)}
        <button
          type="button"
          className={styles.emoji}
          aria-label={t('thread.moreEmojis')}
          aria-expanded={showsMore}
          onClick={() => {
            Haptics.light();
            setShowsMore(!showsMore);
          }}
        >
          {showsMore ? <X size={18} /> : <Plus size={18} />}
        </button>
      </div>
      {showsMore && <div className={styles.more}>{PICKER_MORE_REACTIONS.map(emojiButton)}</div>}
    </FloatingPanel>
  );
}
