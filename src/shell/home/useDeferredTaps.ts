import { type KeyboardEvent, type SyntheticEvent, useEffect, useRef } from 'react';
import { useApp } from '../../foundation/app';
import { hasKeyboard } from '../../thread/composer/hasKeyboard';
import { isEnter } from '../../ui';

/** Marks buttons that only open a chat. They work while messages are still loading. */
export const TAPPABLE_WHILE_MESSAGES_LOAD_PROPS = { 'data-may-be-early': true };

/**
 * The chat list appears before all messages are loaded, and until then nothing may change them. So the last tap or sent message is kept
 * and repeated afterwards, unless the user does something else first. Returns event handlers for the element around all screens.
 */
export function useDeferredTaps() {
  const isLoaded = useApp((state) => state.storedStateLoaded);
  const early = useRef<Event | null>(null);

  useEffect(() => {
    if (!isLoaded) return;
    // The services of the account start right after the messages are loaded. Wait for them before repeating what the user tapped meanwhile.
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
    // If the user has pressed Enter while messages are loading, and types on, forget that press. Otherwise half a sentence would be sent
    // after loading.
    onInputCapture: forget,
    onKeyDownCapture: (event: KeyboardEvent) => {
      const isSent = event.target instanceof HTMLTextAreaElement && isEnter(event) && !event.shiftKey && hasKeyboard();
      if (isSent) wait(event);
    },
  };
}
