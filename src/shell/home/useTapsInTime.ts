import { type KeyboardEvent, type SyntheticEvent, useEffect, useRef } from 'react';
import { useApp } from '../../foundation/app';
import { hasKeyboard } from '../../thread/composer/hasKeyboard';
import { isEnter } from '../../ui';

/** Marks what only leads to a chat. */
export const MAY_BE_EARLY = { 'data-may-be-early': true };

/**
 * The list of chats stands there before all messages are read, and until then nothing may be done to them: what is tapped or sent
 * last happens right afterwards, unless the user went on with something else. Returns handlers for what lies around it all.
 */
export function useTapsInTime() {
  const isLoaded = useApp((state) => state.storedStateLoaded);
  const early = useRef<Event | null>(null);

  useEffect(() => {
    if (!isLoaded) return;
    // The session begins in the same moment.
    const timer = setTimeout(() => {
      const event = early.current;
      early.current = null;
      const Kind = event?.constructor as typeof Event | undefined;
      if (event && Kind) event.target?.dispatchEvent(new Kind(event.type, event));
    });
    return () => clearTimeout(timer);
  }, [isLoaded]);

  if (isLoaded) return undefined;
  function wait(event: SyntheticEvent) {
    event.preventDefault();
    event.stopPropagation();
    early.current = event.nativeEvent;
  }
  const forget = () => {
    early.current = null;
  };
  return {
    onClickCapture: (event: SyntheticEvent<HTMLElement>) =>
      (event.target as Element).closest('[data-may-be-early]') ? forget() : wait(event),
    // Half of the next sentence would be sent.
    onInputCapture: forget,
    onKeyDownCapture: (event: KeyboardEvent) => {
      const isSent = event.target instanceof HTMLTextAreaElement && isEnter(event) && !event.shiftKey && hasKeyboard();
      if (isSent) wait(event);
    },
  };
}
