import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';

/** A text that can be edited in place. What the user types is kept, even if others change the text meanwhile. */
export function useEditor(current: string) {
  const frame = useRef<HTMLDivElement>(null);
  /** What the user has typed. Null while the text is not being edited. */
  const [text, setText] = useState<string | null>(null);
  return {
    frame,
    text,
    setText,
    open: () => setText(current),
    /** Closes the editor and returns the focus to the button that opened it. */
    close() {
      flushSync(() => setText(null));
      frame.current?.querySelector('button')?.focus({ preventScroll: true });
    },
  };
}
