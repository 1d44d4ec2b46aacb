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
  isArmed,
  LONG_PRESS_MS,
} from './bubbleGesture';

/** What a row marks: its bubble, and inside it what has a touch of its own, such as a player. */
export const BUBBLE = 'data-bubble';
const OWN_TOUCH = 'data-own-touch';

const SNAP_BACK_MS = 200;

type Options = {
  find(msgId: MessageId): ChatMessage | undefined;
  openMenu(message: ChatMessage): void;
  react(message: ChatMessage, bubble: HTMLElement): void;
  reply(message: ChatMessage): void;
};

type Target = { message: ChatMessage; bubble: HTMLElement; isControl: boolean };

/**
 * Handlers for the whole list, so that one gesture runs at a time and rows stay light. A swipe moves the bubble itself:
 * nothing is drawn anew until something is done. `options` must not change.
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

  /** Nothing for what a bubble has opened elsewhere: such a layer is no part of the list's element. */
  function targetOf({ target, currentTarget }: TouchEvent | MouseEvent): Target | null {
    if (!(target instanceof Element) || !currentTarget.contains(target) || target.closest(`[${OWN_TOUCH}]`))
      return null;
    // The keyboard's menu key names the row that has the focus.
    const row = target.closest('[data-msg-id]');
    const bubble =
      target.closest<HTMLElement>(`[${BUBBLE}]`) ?? (target === row ? row.querySelector(`[${BUBBLE}]`) : null);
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
    target?.bubble.parentElement?.toggleAttribute('data-armed', isArmed(state));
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
        // Else some browsers click what has just opened under the finger.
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
        // A double click reacts, and selects no word.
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
  bubble.style.transition = isReleased ? `transform ${SNAP_BACK_MS}ms ease` : 'none';
  bubble.style.transform = offset ? `translateX(${offset}px)` : '';
}
