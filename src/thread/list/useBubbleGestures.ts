import { type MouseEvent, type TouchEvent, useEffect, useMemo } from 'react';
import { Haptics } from '../../device/haptics';
import { isAgentDid } from '../../foundation/did';
import type { ChatMessage, MessageId } from '../../foundation/records';
import {
  bubbleGesture,
  bubbleOffset,
  type GestureAction,
  type GestureEvent,
  idleGesture,
  LONG_PRESS_MS,
  showsReplyIcon,
} from './bubbleGesture';

/**
 * `MESSAGE_BUBBLE_ATTRIBUTE` marks the element of a message's bubble. The second attribute marks controls inside a bubble that handle touches
 * themselves, such as the slider of a voice note.
 */
export const MESSAGE_BUBBLE_ATTRIBUTE = 'data-bubble';
const IGNORED_BY_BUBBLE_GESTURES_ATTRIBUTE = 'data-own-touch';

const BUBBLE_SNAP_BACK_ANIMATION_MS = 200;

type Options = {
  find(msgId: MessageId): ChatMessage | undefined;
  openMenu(message: ChatMessage): void;
  react(message: ChatMessage, bubble: HTMLElement): void;
  reply(message: ChatMessage): void;
};

type Target = { message: ChatMessage; bubble: HTMLElement; isControl: boolean };

/**
 * Returns the touch and mouse handlers for the whole message list. While the user swipes, they move the bubble's element directly, without
 * a React update. Always pass the same `options` object, because a new one would end the current gesture.
 */
export function useBubbleGestures(options: Options) {
  const { stop, handlers } = useMemo(() => createGestures(options), [options]);
  useEffect(() => stop, [stop]);
  return handlers;
}

function createGestures({ find, openMenu, react, reply }: Options) {
  let state = idleGesture;
  let touched: Target | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /**
   * The message bubble that the user touched or clicked. Null if they touched a popup that a bubble has opened: React also sends the
   * popup's events to the list, although the popup's element is outside the list.
   */
  function targetOf({ target, currentTarget }: TouchEvent | MouseEvent): Target | null {
    if (
      !(target instanceof Element) ||
      !currentTarget.contains(target) ||
      target.closest(`[${IGNORED_BY_BUBBLE_GESTURES_ATTRIBUTE}]`)
    )
      return null;
    // If the user presses the menu key of the keyboard, the event's target is the focused row, not the bubble.
    const row = target.closest('[data-msg-id]');
    const bubble =
      target.closest<HTMLElement>(`[${MESSAGE_BUBBLE_ATTRIBUTE}]`) ??
      (target === row ? row.querySelector(`[${MESSAGE_BUBBLE_ATTRIBUTE}]`) : null);
    const message = bubble && find(Number(row?.getAttribute('data-msg-id')));
    return message ? { message, bubble: bubble as HTMLElement, isControl: Boolean(target.closest('a, button')) } : null;
  }

  const done: Record<GestureAction, (target: Target) => void> = {
    tick: () => Haptics.light(),
    openMenu({ message }) {
      Haptics.medium();
      openMenu(message);
    },
    react: ({ message, bubble }) => react(message, bubble),
    reply({ message }) {
      Haptics.medium();
      reply(message);
    },
  };

  function step(event: GestureEvent, target: Target | null) {
    const before = bubbleOffset(state);
    const { state: next, action } = bubbleGesture(state, event);
    state = next;
    const offset = bubbleOffset(state);
    if (target && offset !== before) place(target.bubble, offset, state.touch === null);
    target?.bubble.parentElement?.toggleAttribute('data-armed', showsReplyIcon(state));
    if (target && action) done[action](target);
  }

  function stop() {
    clearTimeout(timer);
    step({ type: 'cancel' }, touched);
    touched = null;
  }

  return {
    stop,
    handlers: {
      onTouchStart(event: TouchEvent) {
        stop();
        const touch = event.touches[0];
        const target = targetOf(event);
        if (!touch || event.touches.length > 1 || !target) return;
        touched = target;
        const { id, isSelf } = target.message;
        step({ type: 'start', msgId: id, isSelf, x: touch.clientX, y: touch.clientY }, target);
        timer = setTimeout(() => step({ type: 'longPress' }, target), LONG_PRESS_MS);
      },
      onTouchMove({ touches }: TouchEvent) {
        const touch = touches[0];
        if (touch && touched) step({ type: 'move', x: touch.clientX, y: touch.clientY }, touched);
      },
      onTouchEnd(event: TouchEvent) {
        clearTimeout(timer);
        if (!touched) return;
        // After a long press, the message's menu is open under the finger. Some browsers would click it when the finger is lifted, so
        // prevent that.
        if (state.touch?.mode === 'held') event.preventDefault();
        const { message, isControl } = touched;
        step(
          { type: 'end', msgId: message.id, at: Date.now(), canReact: !isControl && !isAgentDid(message.senderDid) },
          touched,
        );
        touched = null;
      },
      onTouchCancel: stop,
      onContextMenu(event: MouseEvent) {
        const target = targetOf(event);
        if (!target) return;
        event.preventDefault();
        step({ type: 'contextMenu' }, target);
      },
      onMouseDown(event: MouseEvent) {
        // A double click adds a reaction to the message, so prevent the browser from also selecting a word.
        if (event.detail === 2 && targetOf(event)) event.preventDefault();
      },
      onDoubleClick(event: MouseEvent) {
        const target = targetOf(event);
        if (target && !target.isControl) step({ type: 'doubleClick', at: Date.now() }, target);
      },
    },
  };
}

function place(bubble: HTMLElement, offset: number, isReleased: boolean) {
  bubble.style.transition = isReleased ? `transform ${BUBBLE_SNAP_BACK_ANIMATION_MS}ms ease` : 'none';
  bubble.style.transform = offset ? `translateX(${offset}px)` : '';
}
