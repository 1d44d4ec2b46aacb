import { describe, expect, test } from 'vitest';
import { emptyViewer, isTurned, type Point, type ViewerEvent, type ViewerState, viewerGesture } from './viewerGesture';

const room = { width: 400, height: 800 };
const start = (at: number, ...points: Point[]): ViewerEvent => ({ type: 'start', at, points, room });
const move = (...points: Point[]): ViewerEvent => ({ type: 'move', points });
const end = (at: number, onBackdrop = false): ViewerEvent => ({ type: 'end', at, onBackdrop });
const at = (x: number, y: number): Point => ({ x, y });

function run(...events: ViewerEvent[]) {
  let state: ViewerState = emptyViewer;
  const states: ViewerState[] = [];
  let closes = false;
  for (const event of events) {
    const step = viewerGesture(state, event);
    state = step.state;
    states.push(state);
    closes ||= step.closes === true;
  }
  return { states, state, closes };
}

const pinch = (share: number) => [start(0, at(100, 0), at(200, 0)), move(at(100, 0), at(100 + 100 * share, 0)), end(9)];

describe('gestures in the picture viewer', () => {
  test('a picture that two fingers made too large or too small returns to an allowed size when they are lifted', () => {
    expect(run(...pinch(5)).states.map(({ scale }) => scale)).toEqual([1, 4.5, 4]);
    expect(run(...pinch(0.5)).states.map(({ scale }) => scale)).toEqual([1, 0.7, 1]);
  });

  test('a double tap enlarges a picture at the tapped place, and the next double tap restores its size', () => {
    const twice = (from: number) => [
      start(from, at(0, 400)),
      end(from + 50),
      start(from + 150, at(0, 400)),
      end(from + 200),
    ];
    expect(run(...twice(0)).state).toMatchObject({ scale: 2.5, position: { x: 300, y: 0 } });
    expect(run(...twice(0), ...twice(1_000)).state).toMatchObject({ scale: 1, position: { x: 0, y: 0 } });
  });

  test.each([
    ['pulling the picture far down closes the viewer', [start(0, at(9, 0)), move(at(9, 150)), end(900)], true],
    [
      'pulling the picture down a little does not close the viewer',
      [start(0, at(9, 0)), move(at(9, 100)), end(900)],
      false,
    ],
    [
      'moving an enlarged picture does not close the viewer',
      [{ type: 'zoom', by: 1 }, start(0, at(9, 0)), move(at(9, 300)), end(900)],
      false,
    ],
    ['a tap on the picture does not close the viewer', [start(0, at(9, 0)), end(100)], false],
    ['a tap beside the picture closes the viewer', [start(0, at(9, 0)), end(100, true)], true],
    ['a long press beside the picture does not close the viewer', [start(0, at(9, 0)), end(900, true)], false],
  ] satisfies [string, ViewerEvent[], boolean][])(
    'the picture viewer closes only after a tap beside the picture, or when the user pulls the picture far down: %s',
    (_what, events, closes) => {
      expect(run(...events).closes).toBe(closes);
    },
  );

  test('a picture returns to the middle when it is no longer enlarged, and always rotates in the same direction', () => {
    const zoomed: ViewerEvent[] = [{ type: 'zoom', by: 0.5 }, start(0, at(0, 0)), move(at(50, 50)), end(900)];
    expect(run(...zoomed).state.position).toEqual({ x: 50, y: 50 });
    expect(run(...zoomed, { type: 'zoom', by: -0.5 }).state).toMatchObject({ scale: 1, position: { x: 0, y: 0 } });
    const turns = Array<ViewerEvent>(5).fill({ type: 'rotate' });
    expect(run(...turns).state.rotation).toBe(450);
    expect(isTurned(run(...turns, { type: 'reset' }).state)).toBe(false);
  });
});
