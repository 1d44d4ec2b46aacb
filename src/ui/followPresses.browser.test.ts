/*
 * Sends mouse, touch and key input to the browser and checks which buttons still react while
 * `followPresses` is active. The buttons write what happens to them into the shared list `done`,
 * which is emptied before each test: a click as the bare name, other events as a word, a space and
 * the name. The tests then compare the joined clicks with a string such as 'ab'.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { followPresses } from './followPresses';
import { clickAt, onScreen } from './testing/doubleClick';

let done: string[];
let stop: () => void;
/** The element that contains the test's buttons, side by side and 40 px wide each. `TAP_POINT` is on the first one. */
let place: HTMLElement;
const TAP_POINT = { x: 120, y: 120 };

beforeEach(() => {
  stop = followPresses();
  done = [];
  place = document.body.appendChild(document.createElement('div'));
  // The first button covers x from 100 to 140 and the second one from 140 to 180, so `TAP_POINT`
  // is in the middle of the first.
  place.style = 'position: fixed; left: 100px; top: 100px; display: flex';
});
afterEach(() => {
  stop();
  document.body.replaceChildren();
});

/**
 * A button that records its clicks and double clicks. It also records `pointerdown`, because some buttons of the app already act on that
 * event.
 */
function button(name: string, act?: (button: HTMLElement) => void): HTMLButtonElement {
  const button = document.createElement('button');
  button.textContent = name;
  button.style = 'width: 40px; height: 40px; padding: 0; flex: none; touch-action: manipulation';
  // The right mouse button causes `pointerdown` as well. Without this condition, the case with
  // `hasMenu` would count one touch too many.
  button.addEventListener('pointerdown', ({ button: which }) => {
    if (which === 0) done.push(`touch ${button.textContent}`);
  });
  button.addEventListener('dblclick', () => done.push(`twice ${button.textContent}`));
  button.addEventListener('click', () => {
    // The name is recorded before `act` runs, so a button that turns into 'b' still counts as 'a'
    // for this click.
    done.push(button.textContent);
    act?.(button);
  });
  return button;
}
const clicked = () => done.filter((one) => !one.includes(' ')).join('');

/**
 * What happens between the two clicks and how the second one differs. `right` is its distance from
 * the first in px.
 */
type Second = {
  afterMs?: number;
  right?: number;
  trembles?: boolean;
  isByItself?: boolean;
  /** The mouse does not move between the clicks, but the system reports two single clicks instead of a double click. */
  isStill?: boolean;
  typed?: string;
  hasMenu?: boolean;
};

async function clickTwice({ afterMs = 200, right = 0, trembles, isByItself, isStill, typed, hasMenu }: Second = {}) {
  // The times given to both clicks count from this one start, so they do not depend on how long
  // the steps in between take.
  const now = Date.now() / 1_000;
  await clickAt(TAP_POINT, 1, now);
  if (typed) await userEvent.keyboard(typed);
  if (hasMenu)
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await cdp().send('Input.dispatchMouseEvent', { type, ...onScreen(TAP_POINT), button: 'right', clickCount: 1 });
  // With `right: 8`, a trembling mouse goes from 120 to 124, then to 116, and clicks at 128.
  const way = trembles ? [TAP_POINT.x + 4, TAP_POINT.x - 4, TAP_POINT.x + right] : [TAP_POINT.x + right];
  for (const x of isStill ? [] : way) {
    await cdp().send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...onScreen({ ...TAP_POINT, x }) });
    // Browsers may merge mouse moves that arrive within one frame, so each move gets a frame of
    // its own.
    await new Promise(requestAnimationFrame);
  }
  // Only a count of 2 makes the browser treat the second click as half of a double click.
  const clickCount = trembles || isByItself || isStill ? 1 : 2;
  await clickAt({ ...TAP_POINT, x: TAP_POINT.x + right }, clickCount, now + 0.02 + afterMs / 1_000);
}

const turnInto = (name: string) => (button: HTMLElement) => button.replaceChildren(name);
const isCalled = (label: string) => (button: HTMLElement) => button.setAttribute('aria-label', label);
const giveWayTo = (name: string) => (old: HTMLElement) => old.replaceWith(button(name));
/**
 * Later declarations in `cssText` win, so the new button is 300 px wide and high instead of 40 and
 * lies over `TAP_POINT`.
 */
const cover = (name: string) => () => {
  const above = document.body.appendChild(button(name));
  above.style.cssText += 'position: fixed; left: 0; top: 0; width: 300px; height: 300px';
};
/**
 * In the flex row, the next button then slides to the left, under the mouse.
 */
const leave = (button: HTMLElement) => button.remove();

/**
 * An expected 'a' means that the second click was swallowed, while 'aa' or 'ab' means that it got
 * through. With `right: 22` it lands at x = 142, just inside the second button.
 */
const cases: [what: string, buttons: () => HTMLElement[], second: Second, expected: string][] = [
  ['does not press a button that does something else by now', () => [button('a', turnInto('b'))], {}, 'a'],
  [
    'does not close what the first half has opened',
    () => [button('a', (a) => a.setAttribute('aria-expanded', 'true'))],
    {},
    'a',
  ],
  ['does not press a button that has replaced the first one', () => [button('a', giveWayTo('b'))], {}, 'a'],
  ['does not press a new button, even if it has the same name', () => [button('a', giveWayTo('a'))], {}, 'a'],
  ['does not press a neighbour that has moved under the mouse', () => [button('a', leave), button('b')], {}, 'a'],
  ['does not press a button that has opened above the first one', () => [button('a', cover('b'))], {}, 'a'],
  [
    'does not press a new button, even if the hand trembles',
    () => [button('a', giveWayTo('b'))],
    { right: 8, trembles: true },
    'a',
  ],
  [
    'does not press a new button, even if the hand is slow',
    () => [button('a', giveWayTo('b'))],
    { afterMs: 470, isStill: true },
    'a',
  ],

  ['presses a button that has not changed', () => [button('a')], {}, 'aa'],
  [
    'presses a button of which only the number has changed',
    () => [Object.assign(button('a', isCalled('2x')), { title: 'Speed' })],
    {},
    'aa',
  ],
  ['presses a neighbour that was there before', () => [button('a', turnInto('c')), button('b')], { right: 22 }, 'ab'],
  [
    'presses a new button that is too far away for a double click',
    () => [button('a', () => place.append(button('b')))],
    { right: 40 },
    'ab',
  ],
  ['presses a new button if half a second has passed', () => [button('a', giveWayTo('b'))], { afterMs: 520 }, 'ab'],
  ['presses a new button if the user typed in between', () => [button('a', giveWayTo('b'))], { typed: 'x' }, 'ab'],
  [
    'presses a new button if the right mouse button was pressed in between',
    () => [button('a', giveWayTo('b'))],
    { hasMenu: true },
    'ab',
  ],
  [
    'presses a new button if a screen reader clicks at the same place',
    () => [button('a', giveWayTo('b'))],
    { isByItself: true },
    'ab',
  ],
  [
    'presses a new button if a screen reader clicks close to the first place',
    () => [button('a', giveWayTo('b'))],
    { right: 3, isByItself: true },
    'ab',
  ],
];
test.each(cases)(
  'the second half of a double click does only what the user meant: %s',
  async (_what, buttons, second, expected) => {
    place.append(...buttons());
    await clickTwice(second);
    expect(clicked()).toBe(expected);
    // A swallowed click must not reach the button as `pointerdown` either, so there are as many
    // touches as clicks.
    expect(done.filter((one) => one.startsWith('touch')).length).toBe(expected.length);
    // If the two clicks hit different buttons, the browser must not report a double click.
    if (expected !== 'aa') expect(done.join()).not.toContain('twice');
  },
);

test.each([
  ['the page handles one tap after the other', false],
  ['the page is busy, and gets both taps before the first click', true],
])('a double tap does not press a button that has just appeared under the finger: %s', async (_when, isBusy) => {
  const tapTwice = async () => {
    const now = Date.now() / 1_000;
    // These are functions, so nothing is sent until the code below decides whether to wait between
    // events. The timestamps are 50 ms apart in both cases.
    const events = (['touchStart', 'touchEnd', 'touchStart', 'touchEnd'] as const).map((type, at) => () => {
      const touchPoints = type === 'touchEnd' ? [] : [onScreen(TAP_POINT)];
      return cdp().send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: now + at * 0.05 });
    });
    if (isBusy) await Promise.all(events.map((send) => send()));
    else for (const send of events) await send();
  };
  place.append(button('a', giveWayTo('b')));
  await tapTwice();
  await expect.poll(clicked).toBe('a');
  // After the user has pressed a key, the next taps are no longer part of the double tap before it.
  await userEvent.keyboard('x');
  // The poll above stops at the first 'a' and would miss a 'b' that comes later, so this looks
  // again.
  expect(clicked()).toBe('a');
  done = [];
  place.replaceChildren(button('c'));
  await tapTwice();
  await expect.poll(clicked).toBe('cc');
});

/** Holds a key down for a while. The browser then repeats its `keydown` event. */
async function hold(key: string, code: string, text: string) {
  // The codes of these two characters, 13 and 32, are also the virtual key codes of Enter and
  // Space.
  const event = { key, code, text, windowsVirtualKeyCode: text.charCodeAt(0) };
  for (const autoRepeat of [false, true, true])
    await cdp().send('Input.dispatchKeyEvent', { type: 'keyDown', autoRepeat, ...event });
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
}
const holdEnter = () => hold('Enter', 'Enter', '\r');
const holdSpace = () => hold(' ', 'Space', ' ');

test('a key that is held down presses a button only once, but continues to write in a text field', async () => {
  // The click moves the focus while the key is still down, so a repeated `keydown` arrives at the
  // second button and must not press it.
  const first = button('a', () => second.focus());
  const second = button('b');
  place.append(first, second);
  for (const holdKey of [holdEnter, holdSpace]) {
    first.focus();
    await holdKey();
  }
  expect(clicked()).toBe('aa');

  const field = document.createElement('textarea');
  let sent = '';
  // Behaves like a message field: Enter sends a text that ends with '!' and leaves another one in
  // its place.
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || !field.value.endsWith('!')) return;
    event.preventDefault();
    sent += field.value;
    field.value = 'draft!';
  });
  place.replaceChildren(field);
  field.focus();
  await holdEnter();
  await holdSpace();
  // Each held key sends one `keydown` and two repeats, and all three have to write.
  expect(field.value).toBe('\n\n\n   ');
  field.value = 'said!';
  await holdEnter();
  // 'draft!' also ends with '!', so a repeated Enter that got through would send it too.
  expect([sent, field.value]).toEqual(['said!', 'draft!']);
});
