import { ChevronDown } from 'lucide-react';
import { type CSSProperties, type RefObject, useEffect, useState } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import styles from './MenuButton.module.css';
import { BUBBLE } from './useBubbleGestures';

type Props = { scroller: RefObject<HTMLElement | null>; press(row: HTMLElement): void };
type Place = { row: HTMLElement; style: CSSProperties };

const GAP = 4;

/** Shows a mouse that messages have a menu: beside the one that it is over. Keyboard and finger have ways of their own. */
export function MenuButton({ scroller, press }: Props) {
  const t = useT();
  const [place, setPlace] = useState<Place | null>(null);

  useEffect(() => {
    const list = scroller.current!;
    const hide = () => setPlace(null);
    function follow({ target, pointerType }: PointerEvent) {
      const row = (target as Element).closest<HTMLElement>('[data-msg-id]');
      const bubble = row?.querySelector(`[${BUBBLE}]`);
      if (!row || !bubble || pointerType !== 'mouse') return hide();
      const [frame, { top, left, right }] = [list.getBoundingClientRect(), bubble.getBoundingClientRect()];
      const isAtEnd = left - frame.left > frame.right - right;
      const side = isAtEnd ? { right: frame.right - left + GAP } : { left: right - frame.left + GAP };
      setPlace((old) => (old?.row === row ? old : { row, style: { top: Math.max(top - frame.top, GAP), ...side } }));
    }
    list.addEventListener('pointerover', follow);
    list.addEventListener('scroll', hide, { passive: true });
    list.parentElement!.addEventListener('pointerleave', hide);
    return () => {
      list.removeEventListener('pointerover', follow);
      list.removeEventListener('scroll', hide);
      list.parentElement?.removeEventListener('pointerleave', hide);
    };
  }, [scroller]);

  if (!place) return null;
  return (
    <button
      type="button"
      aria-hidden="true"
      tabIndex={-1}
      title={t('common.more')}
      className={styles.button}
      style={place.style}
      onClick={() => press(place.row)}
    >
      <ChevronDown size={18} />
    </button>
  );
}
