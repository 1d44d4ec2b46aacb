import { ChevronDown } from 'lucide-react';
import { type CSSProperties, type RefObject, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useT } from '../../foundation/LocaleProvider';
import styles from './MenuButton.module.css';
import { BUBBLE } from './useBubbleGestures';

type Props = { scroller: RefObject<HTMLElement | null>; press(row: HTMLElement): void };
type Place = { row: HTMLElement; bubble: HTMLElement; style: CSSProperties };

const GAP = 4;

/** Beside the bubble, at the side that faces the middle. */
function placeAt(row: HTMLElement, bubble: HTMLElement): Place {
  const isAtEnd = bubble.offsetLeft > 0;
  return { row, bubble, style: { top: bubble.offsetTop, [isAtEnd ? 'right' : 'left']: bubble.offsetWidth + GAP } };
}

/**
 * Shows a mouse that messages have a menu: beside the one that it is over. It stands in that message's row, and moves with it when
 * others come. Keyboard and finger have ways of their own.
 */
export function MenuButton({ scroller, press }: Props) {
  const t = useT();
  const [place, setPlace] = useState<Place | null>(null);

  useEffect(() => {
    const list = scroller.current!;
    const hide = () => setPlace(null);
    function follow({ target, pointerType }: PointerEvent) {
      const row = (target as Element).closest<HTMLElement>('[data-msg-id]');
      const bubble = row?.querySelector<HTMLElement>(`[${BUBBLE}]`);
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
    // It grows when somebody has read it, reacted to it or changed it.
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
