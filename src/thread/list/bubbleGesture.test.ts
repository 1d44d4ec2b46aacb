import { expect, test } from 'vitest';
import { bubbleGesture, bubbleOffset, type GestureEvent, idleGesture, showsReplyIcon } from './bubbleGesture';

const down = (msgId = 1, isSelf = false): GestureEvent => ({ type: 'start', msgId, isSelf, x: 100, y: 100 });
const to = (x: number, y = 100): GestureEvent => ({ type: 'move', x, y });
const up = (at = 0, msgId = 1, canReact = true): GestureEvent => ({ type: 'end', msgId, at, canReact });
const held: GestureEvent = { type: 'longPress' };
const menu: GestureEvent = { type: 'contextMenu' };
const doubleClick = (at: number): GestureEvent => ({ type: 'doubleClick', at });

const cases: [what: string, events: GestureEvent[], actions: string][] = [
  ['a finger that rests opens the menu', [down(), to(109, 109), held, up()], 'openMenu'],
  ['the phone asking for the menu, too, opens no second one', [down(), held, menu, up()], 'openMenu'],
  ['nor does the timer after the phone was quicker', [down(), menu, held, up()], 'openMenu'],
  ['the right mouse button opens the menu', [menu], 'openMenu'],
  ['a finger that scrolls opens nothing', [down(), to(100, 110), held, to(180), up()], ''],
  ['a swipe to the middle replies', [down(), to(160), held, up()], 'tick reply'],
  ['the same swipe on an own bubble does nothing', [down(1, true), to(160), up()], ''],
  ['an own bubble goes the other way', [down(1, true), to(40), up()], 'tick reply'],
  ['a swipe that came back a little still replies', [down(), to(171), to(138), up()], 'tick reply'],
  ['one that came back farther does not', [down(), to(171), to(129), up()], 'tick'],
  ['a swipe that the system takes away does nothing', [down(), to(171), { type: 'cancel' }, up(0, 1, false)], 'tick'],
  ['two taps react', [down(), up(1_000), down(), up(1_300)], 'react'],
  ['two slow taps do not', [down(), up(1_000), down(), up(1_320)], ''],
  ['taps on two bubbles do not', [down(1), up(1_000, 1), down(2), up(1_100, 2)], ''],
  ['taps on a button or an assistant do not', [down(), up(1_000, 1, false), down(), up(1_100, 1, false)], ''],
  ['a third tap begins anew', [down(), up(0), down(), up(100), down(), up(200)], 'react'],
  ['the end of a scroll counts as a tap', [down(), to(100, 150), up(1_000), down(), up(1_200)], 'react'],
  ['the double click after two taps is theirs', [down(), up(0), down(), up(100), doubleClick(500)], 'react'],
  ['a double click of the mouse reacts', [doubleClick(500)], 'react'],
];

test.each(cases)('gestures on a message: %s', (_what, events, actions) => {
  let state = idleGesture;
  const done = events.flatMap((event) => {
    const step = bubbleGesture(state, event);
    state = step.state;
    return step.action ?? [];
  });
  expect(done.join(' ')).toBe(actions);
  expect([state.touch, bubbleOffset(state)]).toEqual([null, 0]);
});

test('a swiped message follows the finger, then lags behind, and shows the reply icon', () => {
  const swipe = (travel: number, isSelf = false) => {
    const { state } = bubbleGesture(bubbleGesture(idleGesture, down(1, isSelf)).state, to(100 + travel));
    return [Math.round(bubbleOffset(state) * 100) / 100, showsReplyIcon(state)];
  };
  expect([-50, 20, 22, 28, 60, 500].map((travel) => swipe(travel))).toEqual([
    [0, false],
    [20, false],
    [22, true],
    [28, true],
    [36.96, true],
    [44, true],
  ]);
  expect(swipe(-60, true)).toEqual([-36.96, true]);
});
