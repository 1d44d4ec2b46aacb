/**
 * What fingers and mouse do to a bubble: hold it for its menu, tap it twice for a reaction, swipe it towards the middle to
 * reply. Touch points go in; the next state, and what is to be done, come out.
 */
import type { MessageId } from '../../foundation/records';

export const LONG_PRESS_MS = 480;
export const DOUBLE_TAP_MS = 320;
/** Browsers send a double click after a double tap. */
const DOUBLE_CLICK_PAUSE_MS = 450;
/** From here on a finger scrolls or swipes. */
const DECIDING_PX = 10;
/** So far the bubble follows the finger; beyond it, ever less. */
const FREE_PX = 28;
const DAMPING = 0.28;
const MOST_PX = 44;
/** The reply mark shows. */
const ARMED_PX = 22;
/** Letting go now replies, until the bubble has come back to the second mark. */
const FIRED_PX = 36;
const DISARMED_PX = 30;

type Touch = {
  msgId: MessageId;
  startX: number;
  startY: number;
  /** Own bubbles go to the left, others to the right. */
  direction: 1 | -1;
  /** How far the bubble has gone, in px. */
  dx: number;
  mode: 'undecided' | 'scroll' | 'swipe' | 'held';
  fired: boolean;
};

export type GestureState = {
  touch: Touch | null;
  lastTap: { msgId: MessageId; at: number } | null;
  /** Double clicks before this time belong to a double tap. */
  deafUntil: number;
};

export const idleGesture: GestureState = { touch: null, lastTap: null, deafUntil: 0 };

export type GestureEvent =
  | { type: 'start'; msgId: MessageId; isSelf: boolean; x: number; y: number }
  | { type: 'move'; x: number; y: number }
  | { type: 'longPress' }
  /** `canReact` is false for what has no reactions, and for buttons and links, which have taps of their own. */
  | { type: 'end'; msgId: MessageId; at: number; canReact: boolean }
  | { type: 'cancel' }
  | { type: 'contextMenu' }
  | { type: 'doubleClick'; at: number };

export type GestureAction = 'openMenu' | 'react' | 'reply' | 'tick';
type Step = { state: GestureState; action?: GestureAction };

export const isArmed = ({ touch }: GestureState): boolean => touch?.mode === 'swipe' && touch.dx >= ARMED_PX;

/** Where the bubble stands, in px to the right. */
export const bubbleOffset = ({ touch }: GestureState): number =>
  touch?.mode === 'swipe' ? touch.dx * touch.direction : 0;

const offsetFor = (travel: number) =>
  travel <= FREE_PX ? Math.max(0, travel) : Math.min(MOST_PX, FREE_PX + (travel - FREE_PX) * DAMPING);

function move(state: GestureState, touch: Touch, x: number, y: number): Step {
  const [right, down] = [x - touch.startX, y - touch.startY];
  let { mode } = touch;
  if (mode === 'undecided') {
    if (Math.max(Math.abs(right), Math.abs(down)) < DECIDING_PX) return { state };
    mode = Math.abs(down) >= Math.abs(right) ? 'scroll' : 'swipe';
  }
  if (mode !== 'swipe') return { state: { ...state, touch: { ...touch, mode }, lastTap: null } };
  const dx = offsetFor(right * touch.direction);
  const fired = dx >= FIRED_PX || (touch.fired && dx >= DISARMED_PX);
  return {
    state: { ...state, touch: { ...touch, mode, dx, fired }, lastTap: null },
    action: fired && !touch.fired ? 'tick' : undefined,
  };
}

function end(state: GestureState, event: GestureEvent & { type: 'end' }): Step {
  const { touch, lastTap } = state;
  const rest = { ...state, touch: null };
  if (touch?.mode === 'swipe') return { state: { ...rest, lastTap: null }, action: touch.fired ? 'reply' : undefined };
  if (!event.canReact) return { state: rest };
  if (lastTap?.msgId !== event.msgId || event.at - lastTap.at >= DOUBLE_TAP_MS)
    return { state: { ...rest, lastTap: { msgId: event.msgId, at: event.at } } };
  return { state: { ...rest, lastTap: null, deafUntil: event.at + DOUBLE_CLICK_PAUSE_MS }, action: 'react' };
}

export function bubbleGesture(state: GestureState, event: GestureEvent): Step {
  const { touch } = state;
  switch (event.type) {
    case 'start': {
      const { msgId, x, y, isSelf } = event;
      const direction = isSelf ? -1 : 1;
      return {
        state: { ...state, touch: { msgId, startX: x, startY: y, direction, dx: 0, mode: 'undecided', fired: false } },
      };
    }
    case 'move':
      return touch && touch.mode !== 'held' ? move(state, touch, event.x, event.y) : { state };
    case 'longPress':
      if (touch?.mode !== 'undecided') return { state };
      return { state: { ...state, touch: { ...touch, mode: 'held' }, lastTap: null }, action: 'openMenu' };
    case 'contextMenu':
      // Phones ask for the menu at the end of a long press, too.
      if (touch?.mode === 'held') return { state };
      return { state: { ...state, touch: touch && { ...touch, mode: 'held' }, lastTap: null }, action: 'openMenu' };
    case 'end':
      return end(state, event);
    case 'cancel':
      return { state: { ...state, touch: null } };
    case 'doubleClick':
      return { state, action: event.at < state.deafUntil ? undefined : 'react' };
  }
}
