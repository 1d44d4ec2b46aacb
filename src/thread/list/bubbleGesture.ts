/**
 * Recognises gestures on a message bubble: a long press opens the message's menu, a double tap adds a reaction, and a swipe towards the
 * middle begins a reply. This is a reducer: for the current state and a touch event, it returns the next state and the action to run.
 */
import type { MessageId } from '../../foundation/records';

export const LONG_PRESS_MS = 480;
export const MAX_DOUBLE_TAP_INTERVAL_MS = 320;
/**
 * After a double tap, browsers also send a `dblclick` event. For this long, such an event is ignored, because otherwise it would remove the
 * reaction that the double tap has just added.
 */
const IGNORE_DBLCLICK_AFTER_DOUBLE_TAP_MS = 450;
/** If a finger has moved this far, the touch is a scroll or a swipe, not a tap. */
const MIN_SWIPE_OR_SCROLL_PX = 10;
/** Up to this distance, a swiped bubble follows the finger exactly. Beyond it, the bubble moves more slowly than the finger. */
const BUBBLE_FOLLOWS_FINGER_UP_TO_PX = 28;
const SLOWED_BUBBLE_TO_FINGER_SPEED_RATIO = 0.28;
const MAX_BUBBLE_SWIPE_PX = 44;
const SHOW_REPLY_ICON_AFTER_SWIPE_PX = 22;
/**
 * If the user swipes a bubble farther than this and releases it, a reply begins, unless they have moved it back below
 * `CANCEL_REPLY_BELOW_SWIPE_PX`.
 */
const SWIPE_TO_REPLY_PX = 36;
const CANCEL_REPLY_BELOW_SWIPE_PX = 30;

type Touch = {
  msgId: MessageId;
  startX: number;
  startY: number;
  /**
   * The direction in which the bubble can be swiped: -1 (to the left) for the user's own messages, 1 (to the right) for messages from
   * others.
   */
  direction: 1 | -1;
  /** How far the bubble has moved in its `direction`, in px. */
  dx: number;
  mode: 'undecided' | 'scroll' | 'swipe' | 'held';
  willReply: boolean;
};

export type GestureState = {
  touch: Touch | null;
  lastTap: { msgId: MessageId; at: number } | null;
  /** A `dblclick` event before this time belongs to a double tap that has already had its effect. */
  ignoreDoubleClickUntil: number;
};

export const idleGesture: GestureState = { touch: null, lastTap: null, ignoreDoubleClickUntil: 0 };

export type GestureEvent =
  | { type: 'start'; msgId: MessageId; isSelf: boolean; x: number; y: number }
  | { type: 'move'; x: number; y: number }
  | { type: 'longPress' }
  /** `canReact` is false if the message cannot have reactions, or if the finger was on a button or link. */
  | { type: 'end'; msgId: MessageId; at: number; canReact: boolean }
  | { type: 'cancel' }
  | { type: 'contextMenu' }
  | { type: 'doubleClick'; at: number };

export type GestureAction = 'openMenu' | 'react' | 'reply' | 'tick';
type Step = { state: GestureState; action?: GestureAction };

export const showsReplyIcon = ({ touch }: GestureState): boolean =>
  touch?.mode === 'swipe' && touch.dx >= SHOW_REPLY_ICON_AFTER_SWIPE_PX;

/** How far a swiped bubble has moved to the right, in px. Negative if it has moved to the left. */
export const bubbleOffset = ({ touch }: GestureState): number =>
  touch?.mode === 'swipe' ? touch.dx * touch.direction : 0;

const offsetFor = (travel: number) =>
  travel <= BUBBLE_FOLLOWS_FINGER_UP_TO_PX
    ? Math.max(0, travel)
    : Math.min(
        MAX_BUBBLE_SWIPE_PX,
        BUBBLE_FOLLOWS_FINGER_UP_TO_PX +
          (travel - BUBBLE_FOLLOWS_FINGER_UP_TO_PX) * SLOWED_BUBBLE_TO_FINGER_SPEED_RATIO,
      );

function move(state: GestureState, touch: Touch, x: number, y: number): Step {
  const [right, down] = [x - touch.startX, y - touch.startY];
  let { mode } = touch;
  if (mode === 'undecided') {
    if (Math.max(Math.abs(right), Math.abs(down)) < MIN_SWIPE_OR_SCROLL_PX) return { state };
    mode = Math.abs(down) >= Math.abs(right) ? 'scroll' : 'swipe';
  }
  if (mode !== 'swipe') return { state: { ...state, touch: { ...touch, mode }, lastTap: null } };
  const dx = offsetFor(right * touch.direction);
  const willReply = dx >= SWIPE_TO_REPLY_PX || (touch.willReply && dx >= CANCEL_REPLY_BELOW_SWIPE_PX);
  return {
    state: { ...state, touch: { ...touch, mode, dx, willReply }, lastTap: null },
    action: willReply && !touch.willReply ? 'tick' : undefined,
  };
}

function end(state: GestureState, event: GestureEvent & { type: 'end' }): Step {
  const { touch, lastTap } = state;
  const rest = { ...state, touch: null };
  if (touch?.mode === 'swipe')
    return { state: { ...rest, lastTap: null }, action: touch.willReply ? 'reply' : undefined };
  if (!event.canReact) return { state: rest };
  if (lastTap?.msgId !== event.msgId || event.at - lastTap.at >= MAX_DOUBLE_TAP_INTERVAL_MS)
    return { state: { ...rest, lastTap: { msgId: event.msgId, at: event.at } } };
  return {
    state: { ...rest, lastTap: null, ignoreDoubleClickUntil: event.at + IGNORE_DBLCLICK_AFTER_DOUBLE_TAP_MS },
    action: 'react',
  };
}

export function bubbleGesture(state: GestureState, event: GestureEvent): Step {
  const { touch } = state;
  switch (event.type) {
    case 'start': {
      const { msgId, x, y, isSelf } = event;
      const direction = isSelf ? -1 : 1;
      return {
        state: {
          ...state,
          touch: { msgId, startX: x, startY: y, direction, dx: 0, mode: 'undecided', willReply: false },
        },
      };
    }
    case 'move':
      return touch && touch.mode !== 'held' ? move(state, touch, event.x, event.y) : { state };
    case 'longPress':
      if (touch?.mode !== 'undecided') return { state };
      return { state: { ...state, touch: { ...touch, mode: 'held' }, lastTap: null }, action: 'openMenu' };
    case 'contextMenu':
      // At the end of a long press, phones also send a `contextmenu` event. Ignore it, because the menu is already open.
      if (touch?.mode === 'held') return { state };
      return { state: { ...state, touch: touch && { ...touch, mode: 'held' }, lastTap: null }, action: 'openMenu' };
    case 'end':
      return end(state, event);
    case 'cancel':
      return { state: { ...state, touch: null } };
    case 'doubleClick':
      return { state, action: event.at < state.ignoreDoubleClickUntil ? undefined : 'react' };
  }
}
