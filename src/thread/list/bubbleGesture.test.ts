/*
 * Feeds sequences of touch and mouse events through the `bubbleGesture` reducer and checks which
 * actions come out, with no page or timers involved. Small builders create the events, a table
 * pairs each sequence with its expected actions, and a second test measures how far a swiped
 * bubble moves. Many values sit right at a threshold, so changing a constant of the reducer can
 * break a case here.
 */
import { expect, test } from 'vitest';
import { bubbleGesture, bubbleOffset, type GestureEvent, idleGesture, showsReplyIcon } from './bubbleGesture';

/**
 * Touches start at (100, 100), so `to(160)` means 60 px to the right.
 */
const down = (msgId = 1, isSelf = false): GestureEvent => ({ type: 'start', msgId, isSelf, x: 100, y: 100 });
const to = (x: number, y = 100): GestureEvent => ({ type: 'move', x, y });
/**
 * `at` is a time in milliseconds. It matters only where a case tests double taps.
 */
const up = (at = 0, msgId = 1, canReact = true): GestureEvent => ({ type: 'end', msgId, at, canReact });
const held: GestureEvent = { type: 'longPress' };
const menu: GestureEvent = { type: 'contextMenu' };
const doubleClick = (at: number): GestureEvent => ({ type: 'doubleClick', at });

/**
 * The last column lists the actions in order, separated by spaces. Going back to 138 leaves an
 * offset of 28 + 10 × 0.28 = 30.8, which keeps the reply; 129 leaves 28.28, below the limit of 30,
 * which cancels it.
 */
const cases: [what: string, events: GestureEvent[], actions: string][] = [
  ['a long press opens the menu', [down(), to(109, 109), held, up()], 'openMenu'],
  ['the `contextmenu` event after a long press does not open a second menu', [down(), held, menu, up()], 'openMenu'],
  [
    'the timer for long presses does not open a second menu after a `contextmenu` event',
    [down(), menu, held, up()],
    'openMenu',
  ],
  ['the right mouse button opens the menu', [menu], 'openMenu'],
  ['a finger that scrolls does not open the menu', [down(), to(100, 110), held, to(180), up()], ''],
  ['a swipe to the right on another person’s message begins a reply', [down(), to(160), held, up()], 'tick reply'],
  ['a swipe to the right on the user’s own message does nothing', [down(1, true), to(160), up()], ''],
  ['a swipe to the left on the user’s own message begins a reply', [down(1, true), to(40), up()], 'tick reply'],
  ['a swipe that moves back a little still begins a reply', [down(), to(171), to(138), up()], 'tick reply'],
  ['a swipe that moves back farther does not begin a reply', [down(), to(171), to(129), up()], 'tick'],
  [
    'a swipe that the browser cancels does not begin a reply',
    [down(), to(171), { type: 'cancel' }, up(0, 1, false)],
    'tick',
  ],
  ['a double tap reacts to the message', [down(), up(1_000), down(), up(1_300)], 'react'],
  ['two slow taps do not react to the message', [down(), up(1_000), down(), up(1_320)], ''],
  ['two taps on different messages react to neither', [down(1), up(1_000, 1), down(2), up(1_100, 2)], ''],
  [
    'a double tap on a button, or on a message from an assistant, does not react',
    [down(), up(1_000, 1, false), down(), up(1_100, 1, false)],
    '',
  ],
  ['a third tap after a double tap does not react again', [down(), up(0), down(), up(100), down(), up(200)], 'react'],
  [
    'the end of a scroll counts as the first tap of a double tap',
    [down(), to(100, 150), up(1_000), down(), up(1_200)],
    'react',
  ],
  [
    'the `dblclick` event after a double tap does not react again',
    [down(), up(0), down(), up(100), doubleClick(500)],
    'react',
  ],
  ['a double click of the mouse reacts to the message', [doubleClick(500)], 'react'],
];

test.each(cases)(
  'a long press on a message opens its menu, a double tap reacts to it, and a swipe begins a reply: %s',
  (_what, events, actions) => {
    let state = idleGesture;
    // Each event gets the state left by the one before. Steps without an action add nothing to the
    // list.
    const done = events.flatMap((event) => {
      const step = bubbleGesture(state, event);
      state = step.state;
      return step.action ?? [];
    });
    expect(done.join(' ')).toBe(actions);
    // After the last event, no touch may remain and the bubble must be back in its place.
    expect([state.touch, bubbleOffset(state)]).toEqual([null, 0]);
  },
);

test('a swiped message follows the finger, then lags behind, and shows the reply icon', () => {
  const swipe = (travel: number, isSelf = false) => {
    const { state } = bubbleGesture(bubbleGesture(idleGesture, down(1, isSelf)).state, to(100 + travel));
    // Rounded to two decimals, so that floating-point error does not fail the comparison.
    return [Math.round(bubbleOffset(state) * 100) / 100, showsReplyIcon(state)];
  };
  // A swipe the wrong way stays at 0. At 60 px the offset is 28 + 32 × 0.28 = 36.96, and at 500 px
  // it stops at the maximum of 44.
  expect([-50, 20, 22, 28, 60, 500].map((travel) => swipe(travel))).toEqual([
    [0, false],
    [20, false],
    [22, true],
    [28, true],
    [36.96, true],
    [44, true],
  ]);
  // The user's own message mirrors this: 60 px to the left gives the same distance with a negative
  // sign.
  expect(swipe(-60, true)).toEqual([-36.96, true]);
});
