import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';

/** A text that can be changed in place. What is being typed is its own, whatever others change meanwhile. */
export function useEditor(current: string) {
  const frame = useRef<HTMLDivElement>(null);
  /** Null while nothing is edited. */
  const [text, setText] = useState<string | null>(null);
  return {
    frame,
    text,
    setText,
    open: () => setText(current),
    /** The keyboard goes on where it began. */
    close() {
      flushSync(() => setText(null));
      frame.current?.querySelector('button')?.focus({ preventScroll: true });
    },
  };
}
