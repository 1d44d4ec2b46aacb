/**
 * Gestures on a picture in the viewer: zoom, move, rotate, and pull down to close. This is a reducer: for the current state and an event,
 * it returns the next state, and whether to close the viewer. Positions are measured from the top left corner of the viewer.
 */

const MAX_PICTURE_ZOOM = 4.5;
/** During a pinch, the picture can get larger than this. When the fingers are lifted, it returns to this scale. */
const MAX_ZOOM_AFTER_PINCH = 4;
const MIN_ZOOM_DURING_PINCH = 0.7;
const DOUBLE_TAP_ZOOM = 2.5;
export const KEYBOARD_ZOOM_STEP = 0.5;
const ZOOM_PER_MOUSE_WHEEL_PX = 0.0025;
/** A picture counts as enlarged if its scale is greater than this. */
const PICTURE_COUNTS_AS_ZOOMED_ABOVE_SCALE = 1.05;
const MAX_DOUBLE_TAP_INTERVAL_MS = 300;
const TAP_BESIDE_PICTURE_CLOSES_IT_IF_SHORTER_THAN_MS = 450;
const MAX_FINGER_MOVE_DURING_TAP_PX = 16;
const PULL_PICTURE_DOWN_TO_CLOSE_PX = 100;
const PULLED_PICTURE_TO_FINGER_SPEED_RATIO = 0.8;
/**
 * The farther the user pulls the picture down, the more transparent the dark backdrop gets, but it keeps at least 40% of its opacity.
 * Without that limit, it would be invisible at this distance.
 */
const BACKDROP_WOULD_BE_INVISIBLE_AFTER_PULL_PX = 320;

export type Point = { x: number; y: number };

type Touch =
  { type: 'pinch'; distance: number; scale: number } | { type: 'pan'; from: Point; last: Point; startedAt: number };

export type ViewerState = {
  scale: number;
  /**
   * The picture's rotation in degrees. Each turn adds 90. After 270 comes 360 and not 0, because the animation would otherwise turn the
   * picture all the way back.
   */
  rotation: number;
  position: Point;
  touch: Touch | null;
  lastTapAt: number;
  /** Whether the picture moves to its new position in an animation, and not immediately. */
  isAnimated: boolean;
};

const CENTRE: Point = { x: 0, y: 0 };
export const emptyViewer: ViewerState = {
  ...{ scale: 1, rotation: 0, position: CENTRE, touch: null, lastTapAt: Number.NEGATIVE_INFINITY, isAnimated: true },
};

export type ViewerEvent =
  | { type: 'start'; points: readonly Point[]; at: number; room: { width: number; height: number } }
  | { type: 'move'; points: readonly Point[] }
  /** `onBackdrop` is true if the touch began beside the picture. */
  | { type: 'end'; at: number; onBackdrop: boolean }
  | { type: 'wheel'; deltaY: number }
  | { type: 'zoom'; by: number }
  | { type: 'rotate' }
  | { type: 'reset' };

type Step = { state: ViewerState; closes?: boolean };

const within = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value));
const distanceOf = ([a, b]: readonly Point[]) => Math.hypot(a!.x - b!.x, a!.y - b!.y) || 1;

export const isZoomed = ({ scale }: ViewerState): boolean => scale > PICTURE_COUNTS_AS_ZOOMED_ABOVE_SCALE;
export const isTurned = ({ rotation }: ViewerState): boolean => rotation % 360 !== 0;

/** How opaque the dark backdrop is while the user pulls the picture down, from 1 (not pulled) to 0.4. */
export const backdropFade = (state: ViewerState): number =>
  isZoomed(state) ? 1 : Math.max(0.4, 1 - state.position.y / BACKDROP_WOULD_BE_INVISIBLE_AFTER_PULL_PX);

function start(state: ViewerState, { points, at, room }: ViewerEvent & { type: 'start' }): ViewerState {
  if (points.length > 1) {
    const touch: Touch = { type: 'pinch', distance: distanceOf(points), scale: state.scale };
    return { ...state, touch, lastTapAt: Number.NEGATIVE_INFINITY, isAnimated: false };
  }
  const point = points[0]!;
  const touched: ViewerState = { ...state, touch: { type: 'pan', from: point, last: point, startedAt: at } };
  if (at - state.lastTapAt >= MAX_DOUBLE_TAP_INTERVAL_MS) return { ...touched, lastTapAt: at, isAnimated: false };
  const next = { ...touched, lastTapAt: Number.NEGATIVE_INFINITY, isAnimated: true };
  if (state.scale > 1.1) return { ...next, scale: 1, position: CENTRE };
  const towards = (middle: number, at: number) => (middle - at) * (DOUBLE_TAP_ZOOM - 1);
  const position = { x: towards(room.width / 2, point.x), y: towards(room.height / 2, point.y) };
  return { ...next, scale: DOUBLE_TAP_ZOOM, position };
}

function move(state: ViewerState, points: readonly Point[]): ViewerState {
  const { touch, position } = state;
  if (touch?.type === 'pinch') {
    if (points.length < 2) return state;
    const scale = within(MIN_ZOOM_DURING_PINCH, (touch.scale * distanceOf(points)) / touch.distance, MAX_PICTURE_ZOOM);
    return { ...state, scale, isAnimated: false };
  }
  const point = points[0];
  if (!touch || !point) return state;
  const [right, down] = [point.x - touch.last.x, point.y - touch.last.y];
  const next = { ...state, touch: { ...touch, last: point }, isAnimated: false };
  if (isZoomed(state)) return { ...next, position: { x: position.x + right, y: position.y + down } };
  if (down <= 0 && position.y <= 0) return next;
  return { ...next, position: { x: 0, y: Math.max(0, position.y + PULLED_PICTURE_TO_FINGER_SPEED_RATIO * down) } };
}

function end(state: ViewerState, { at, onBackdrop }: ViewerEvent & { type: 'end' }): Step {
  const { touch, scale, position } = state;
  const rest = { ...state, touch: null, isAnimated: true };
  if (touch?.type === 'pan') {
    const { from, last, startedAt } = touch;
    const isTap =
      distanceOf([from, last]) < MAX_FINGER_MOVE_DURING_TAP_PX &&
      at - startedAt < TAP_BESIDE_PICTURE_CLOSES_IT_IF_SHORTER_THAN_MS;
    if (onBackdrop && isTap) return { state: rest, closes: true };
  }
  if (scale < 1) return { state: { ...rest, scale: 1, position: CENTRE } };
  if (scale > MAX_ZOOM_AFTER_PINCH && touch?.type === 'pinch')
    return { state: { ...rest, scale: MAX_ZOOM_AFTER_PINCH } };
  if (isZoomed(state)) return { state: rest };
  if (position.y > PULL_PICTURE_DOWN_TO_CLOSE_PX) return { state: rest, closes: true };
  return { state: { ...rest, position: CENTRE } };
}

/** Zooms by keys or mouse wheel. The picture never gets smaller than its normal size, and at that size it returns to the middle. */
function zoomTo(state: ViewerState, wanted: number, isAnimated: boolean): ViewerState {
  const scale = within(1, wanted, MAX_PICTURE_ZOOM);
  return { ...state, scale, isAnimated, position: scale <= 1.01 ? CENTRE : state.position };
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
      return { state: zoomTo(state, state.scale - ZOOM_PER_MOUSE_WHEEL_PX * event.deltaY, false) };
    case 'zoom':
      return { state: zoomTo(state, state.scale + event.by, true) };
    case 'rotate':
      return { state: { ...state, rotation: state.rotation + 90, isAnimated: true } };
    case 'reset':
      return { state: { ...emptyViewer, rotation: state.rotation - (state.rotation % 360) } };
  }
}
