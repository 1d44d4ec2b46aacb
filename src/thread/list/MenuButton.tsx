import { ChevronDown } from 'lucide-react';
import { type CSSProperties, type RefObject, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useT } from '../../foundation/LocaleProvider';
import styles from './MenuButton.module.css';
import { MESSAGE_BUBBLE_ATTRIBUTE } from './useBubbleGestures';

type Props = { scroller: RefObject<HTMLElement | null>; press(row: HTMLElement): void };
type Place = { row: HTMLElement; bubble: HTMLElement; style: CSSProperties };

const GAP_BETWEEN_BUBBLE_AND_MENU_BUTTON_PX = 4;

/** Places the menu button beside the message's bubble, on the side where the row has free space. */
function placeAt(row: HTMLElement, bubble: HTMLElement): Place {
  const isAtEnd = bubble.offsetLeft > 0;
  return {
    row,
    bubble,
    style: {
      top: bubble.offsetTop,
      [isAtEnd ? 'right' : 'left']: bubble.offsetWidth + GAP_BETWEEN_BUBBLE_AND_MENU_BUTTON_PX,
    },
  };
}

/**
 * The button that opens a message's menu. It appears beside the message under the mouse, and is part of that message's row, so that both
 * move together. Without a mouse, the user opens the menu by a long press or by Enter.
 */
export function MenuButton({ scroller, press }: Props) {
  const t = useT();
  const [place, setPlace] = useState<Place | null>(null);

  useEffect(() => {
    const list = scroller.current!;
    const hide = () => setPlace(null);
    function follow({ target, pointerType }: PointerEvent) {
      const row = (target as Element).closest<HTMLElement>('[data-msg-id]');
      const bubble = row?.querySelector<HTMLElement>(`[${MESSAGE_BUBBLE_ATTRIBUTE}]`);
      if (!row || !bubble || pointerType !== 'mouse') return hide();
      setPlace((old) => (old?.row === row ? old : placeAt(row, bubble)));
    }
    list.addEventListener('pointerover', follow);
    list.addEventListener('pointerleave', hide);
    return () => {
      list.removeEventListener('pointerover', follow);
      list.removeEventListener('pointerleave', hide);
    };
  }, [scroller]);

  const bubble = place?.bubble;
  useEffect(() => {
    if (!bubble) return;
    // A bubble changes its size when its message is edited, read or reacted to. So place the menu button at the edge of the bubble again.
    const resized = new ResizeObserver(() => setPlace((old) => old && placeAt(old.row, old.bubble)));
    resized.observe(bubble);
    return () => resized.disconnect();
  }, [bubble]);

  if (!place) return null;
  return createPortal(
    <div aria-hidden="true" className={styles.rail} style={place.style}>
      <button
        type="button"
        tabIndex={-1}
        title={t('common.more')}
        className={styles.button}
        onClick={() => press(place.row)}
      >
        <ChevronDown size={18} />
      </button>
    </div>,
    place.bubble.parentElement!,
  );
}
