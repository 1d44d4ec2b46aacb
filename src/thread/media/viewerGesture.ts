/**
 * What fingers, mouse and keys do to an opened picture: zoom it, move it, turn it, pull it down to leave. Points go in, measured
 * from the top left of the room; the next state, and whether to leave, come out.
 */

const MOST_ZOOM = 4.5;
/** A pinch comes back to between 1 and this. */
const MOST_ZOOM_AT_REST = 4;
const LEAST_PINCH = 0.7;
const TAP_ZOOM = 2.5;
export const KEY_ZOOM = 0.5;
const WHEEL_ZOOM = 0.0025;
/** Up to here a picture counts as whole. */
const WHOLE = 1.05;
const DOUBLE_TAP_MS = 300;
const TAP_MS = 450;
const TAP_PX = 16;
const LEAVING_PX = 100;
const PULL_SHARE = 0.8;
/** So far down the ground has faded as much as it does. */
const FADE_PX = 320;

export type Point = { x: number; y: number };

type Touch =
  { type: 'pinch'; distance: number; scale: number } | { type: 'pan'; from: Point; last: Point; startedAt: number };

export type ViewerState = {
  scale: number;
  /** In degrees. It only grows, so that the fourth turn goes on instead of all the way back. */
  rotation: number;
  position: Point;
  touch: Touch | null;
  lastTapAt: number;
  /** It goes to where it stands now, instead of standing there at once. */
  glides: boolean;
};

const CENTRE: Point = { x: 0, y: 0 };
export const emptyViewer: ViewerState = {
  ...{ scale: 1, rotation: 0, position: CENTRE, touch: null, lastTapAt: Number.NEGATIVE_INFINITY, glides: true },
};

export type ViewerEvent =
  | { type: 'start'; points: readonly Point[]; at: number; room: { width: number; height: number } }
  | { type: 'move'; points: readonly Point[] }
  /** `onGround` when it began beside the picture. */
  | { type: 'end'; at: number; onGround: boolean }
  | { type: 'wheel'; deltaY: number }
  | { type: 'zoom'; by: number }
  | { type: 'rotate' }
  | { type: 'reset' };

type Step = { state: ViewerState; leaves?: boolean };

const within = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value));
const distanceOf = ([a, b]: readonly Point[]) => Math.hypot(a!.x - b!.x, a!.y - b!.y) || 1;

export const isZoomed = ({ scale }: ViewerState): boolean => scale > WHOLE;
export const isTurned = ({ rotation }: ViewerState): boolean => rotation % 360 !== 0;

/** How much of the ground is left while the picture is pulled down. */
export const groundLeft = (state: ViewerState): number =>
  isZoomed(state) ? 1 : Math.max(0.4, 1 - state.position.y / FADE_PX);

function start(state: ViewerState, { points, at, room }: ViewerEvent & { type: 'start' }): ViewerState {
  if (points.length > 1) {
    const touch: Touch = { type: 'pinch', distance: distanceOf(points), scale: state.scale };
    return { ...state, touch, lastTapAt: Number.NEGATIVE_INFINITY, glides: false };
  }
  const point = points[0]!;
  const touched: ViewerState = { ...state, touch: { type: 'pan', from: point, last: point, startedAt: at } };
  if (at - state.lastTapAt >= DOUBLE_TAP_MS) return { ...touched, lastTapAt: at, glides: false };
  const next = { ...touched, lastTapAt: Number.NEGATIVE_INFINITY, glides: true };
  if (state.scale > 1.1) return { ...next, scale: 1, position: CENTRE };
  const towards = (middle: number, at: number) => (middle - at) * (TAP_ZOOM - 1);
  const position = { x: towards(room.width / 2, point.x), y: towards(room.height / 2, point.y) };
  return { ...next, scale: TAP_ZOOM, position };
}

function move(state: ViewerState, points: readonly Point[]): ViewerState {
  const { touch, position } = state;
  if (touch?.type === 'pinch') {
    if (points.length < 2) return state;
    const scale = within(LEAST_PINCH, (touch.scale * distanceOf(points)) / touch.distance, MOST_ZOOM);
    return { ...state, scale, glides: false };
  }
  const point = points[0];
  if (!touch || !point) return state;
  const [right, down] = [point.x - touch.last.x, point.y - touch.last.y];
  const next = { ...state, touch: { ...touch, last: point }, glides: false };
  if (isZoomed(state)) return { ...next, position: { x: position.x + right, y: position.y + down } };
  if (down <= 0 && position.y <= 0) return next;
  return { ...next, position: { x: 0, y: Math.max(0, position.y + PULL_SHARE * down) } };
}

function end(state: ViewerState, { at, onGround }: ViewerEvent & { type: 'end' }): Step {
  const { touch, scale, position } = state;
  const rest = { ...state, touch: null, glides: true };
  if (touch?.type === 'pan') {
    const { from, last, startedAt } = touch;
    const isTap = distanceOf([from, last]) < TAP_PX && at - startedAt < TAP_MS;
    if (onGround && isTap) return { state: rest, leaves: true };
  }
  if (scale < 1) return { state: { ...rest, scale: 1, position: CENTRE } };
  if (scale > MOST_ZOOM_AT_REST && touch?.type === 'pinch') return { state: { ...rest, scale: MOST_ZOOM_AT_REST } };
  if (isZoomed(state)) return { state: rest };
  if (position.y > LEAVING_PX) return { state: rest, leaves: true };
  return { state: { ...rest, position: CENTRE } };
}

/** Keys and wheel never make it smaller than whole, and then it is in the middle. */
function zoomTo(state: ViewerState, wanted: number, glides: boolean): ViewerState {
  const scale = within(1, wanted, MOST_ZOOM);
  return { ...state, scale, glides, position: scale <= 1.01 ? CENTRE : state.position };
}

export function viewerGesture(state: ViewerState, event: ViewerEvent): Step {
  switch (event.type) {
    case 'start':
      return { state: start(state, event) };
    case 'move':
      return { state: move(state, event.points) };
    case 'end':
      return end(state, event);
    case 'wheel':
      return { state: zoomTo(state, state.scale - WHEEL_ZOOM * event.deltaY, false) };
    case 'zoom':
      return { state: zoomTo(state, state.scale + event.by, true) };
    case 'rotate':
      return { state: { ...state, rotation: state.rotation + 90, glides: true } };
    case 'reset':
      return { state: { ...emptyViewer, rotation: state.rotation - (state.rotation % 360) } };
  }
}
