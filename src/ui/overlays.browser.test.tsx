/*
 * Mounts sheets, full-screen layers, dialogs, notices and fields in a real browser page, drives
 * them with mouse, keyboard and touch input, and checks focus, stacking order and what closes.
 * Tests share `root` and `overlays`, which are made anew before each test and taken down after it.
 * Many tests draw `App`, press its Open button to show a layer, and then watch where the focus
 * goes. Rendering again into the same root keeps the component state, and the tests rely on this
 * to lock the app, add a call or hide a screen while a layer stays open.
 */
import { Activity, type ReactNode, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import {
  AboveLayers,
  Banner,
  BottomSheet,
  Button,
  createOverlays,
  FullScreenLayer,
  OverlayRoot,
  type Overlays,
  PinField,
  TextField,
  Toast,
  useCloseLayer,
} from '.';
import { doubleClick } from './testing/doubleClick';
import { enableAnimations } from './testing/enableAnimations';

// The await stands at the top level, so the tests below are registered only after this has
// finished.
await enableAnimations();

let root: Root;
let overlays: Overlays;

// `createOverlays` makes its own layer stack and question list, so a question left open by one
// test cannot appear in the next.
beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')));
  overlays = createOverlays();
});
// React takes down its own tree first; only then is the body emptied, which also removes the
// container that `beforeEach` added.
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
});

/**
 * Without `exact`, a name would also match as a part of a longer one. The locator searches the
 * page each time it is used, so it can be made before the button exists.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * An element without text is named by its `aria-label`. If nothing has the focus, the active
 * element is the body, and this returns the text of the whole page.
 */
const focused = () => document.activeElement?.textContent || document.activeElement?.getAttribute('aria-label');

function UnlockButton() {
  return (
    // biome-ignore lint/a11y/noAutofocus: the PIN field of the real lock screen does the same
    <button type="button" autoFocus>
      Unlock
    </button>
  );
}

/** A page with a button that opens `children`. If `locked` is set, the lock screen covers the page. */
function App({ children, locked }: { children(close: () => void): ReactNode; locked?: boolean }) {
  // This state outlives another `root.render` of `App`, so a test can change `locked` or
  // `children` while the layer stays open.
  const [open, setOpen] = useState(false);
  return (
    <OverlayRoot overlays={overlays} lock={locked && <UnlockButton />}>
      <Button onClick={() => setOpen(true)}>Open</Button>
      {open && children(() => setOpen(false))}
    </OverlayRoot>
  );
}

/**
 * "Inside" is plain text to tap without pressing anything, and "First" is a button that can hold
 * the focus.
 */
const sheet = (close: () => void) => (
  <BottomSheet title="Sheet" onClose={close}>
    <p>Inside</p>
    <Button>First</Button>
  </BottomSheet>
);

test('a sheet takes the focus, stays open when the user taps inside it, and returns the focus when it closes', async () => {
  root.render(<App>{sheet}</App>);
  const dialog = page.getByRole('dialog', { name: 'Sheet' });
  // Each way has a name, which is passed as the message of the checks to show which way failed.
  // The pattern for the close button accepts a Chinese or an English label.
  const ways: [string, () => Promise<unknown>][] = [
    ['Escape', () => userEvent.keyboard('{Escape}')],
    ['its button', () => page.getByRole('button', { name: /关闭|Close/ }).click()],
    // The corner of the window is outside the sheet, so a click there closes the sheet.
    ['a tap above it', () => userEvent.click(document.documentElement, { position: { x: 5, y: 5 } })],
  ];
  // All ways run on the same mounted `App`, so each later round also shows that the sheet can be
  // opened again after it was closed.
  for (const [way, close] of ways) {
    await button('Open').click();
    await expect.element(dialog).toBeVisible();
    // The focus may arrive a moment after the sheet is visible, so this asks repeatedly.
    await expect.poll(() => dialog.element().contains(document.activeElement)).toBe(true);
    await page.getByText('Inside').click();
    await expect.element(dialog).toBeVisible();
    await close();
    await expect.element(dialog, { message: way }).not.toBeInTheDocument();
    await expect.poll(focused, { message: way }).toBe('Open');
  }
});

test('in a wide window, a menu opens next to its button without covering it, and other sheets open in the middle', async () => {
  const menu = (close: () => void) => (
    <BottomSheet title="Sheet" menu onClose={close}>
      <div style={{ height: 300 }} />
    </BottomSheet>
  );
  const [width, height] = [1_200, 700];
  await page.viewport(width, height);
  // Registered before anything can fail, so that later tests get the narrow window back in any
  // case.
  onTestFinished(() => page.viewport(414, 896));
  async function open(child: typeof menu, left: number, top: number, press: () => Promise<void>) {
    root.render(<App>{child}</App>);
    await expect.element(button('Open')).toBeVisible();
    const opener = button('Open').element() as HTMLElement;
    // The button is moved by inline styles after it is drawn, so the menu has to find its place
    // from where the button really is when pressed.
    Object.assign(opener.style, { position: 'fixed', left: `${left}px`, top: `${top}px` });
    const openerBox = opener.getBoundingClientRect();
    await press();
    const dialog = page.getByRole('dialog', { name: 'Sheet' });
    await expect.element(dialog).toBeVisible();
    // While the menu still moves, its box would be measured somewhere on the way.
    await expect.poll(() => dialog.element().getAnimations().length).toBe(0);
    const box = dialog.element().getBoundingClientRect();
    // The box is a snapshot and stays valid after closing. The menu must be gone before the next
    // round, which needs the Open button again.
    await userEvent.keyboard('{Escape}');
    await expect.element(dialog).not.toBeInTheDocument();
    return { box, openerBox };
  }
  const click = () => userEvent.click(button('Open'));
  const pressEnter = async () => {
    (button('Open').element() as HTMLElement).focus();
    await userEvent.keyboard('{Enter}');
  };
  // Two ways to press, two columns and two rows make eight rounds, one per corner of the window
  // for mouse and keyboard each.
  for (const press of [click, pressEnter])
    for (const left of [10, 1_100])
      for (const top of [10, 650]) {
        const { box, openerBox } = await open(menu, left, top, press);
        // At top 10, which is less than 350, the menu has to be below the button; at top 650 it
        // has to be above. Covering the button would make the gap negative.
        const gap = top < height / 2 ? box.top - openerBox.bottom : openerBox.top - box.bottom;
        // At left 10, the menu starts 8 px to the right of the button's left edge. At left 1100,
        // it ends 8 px before the button's right edge.
        const shift = left < width / 2 ? box.left - openerBox.left : openerBox.right - box.right;
        expect([gap, shift].map(Math.round)).toEqual([8, 8]);
      }
  const { box } = await open(sheet, 300, 100, click);
  // A centred box has `left + right` equal to the width, such as 400 + 800 = 1200. The sum counts
  // a displacement twice, so a limit of 2 allows less than 1 px off the middle.
  expect(Math.abs(box.left + box.right - width)).toBeLessThan(2);
  expect(Math.abs(box.top + box.bottom - height)).toBeLessThan(2);
});

test('a tall sheet closes when the user pulls it down, but not when they barely move it', async () => {
  const tall = (close: () => void) => (
    <BottomSheet title="Sheet" tall onClose={close}>
      Inside
    </BottomSheet>
  );
  root.render(<App>{tall}</App>);
  await userEvent.click(button('Open'));
  const title = page.getByRole('heading', { name: 'Sheet' });
  const pull = async (px: number) => {
    // The test page runs in a frame, but the touch events are sent in coordinates of the outer
    // window, so the position of the frame is added.
    const frame = window.frameElement!.getBoundingClientRect();
    const { left, top } = title.element().getBoundingClientRect();
    const [x, y] = [frame.left + left + 20, frame.top + top + 10];
    // `touchEnd` must have an empty list of points, because no finger is left on the screen.
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', moved = 0) =>
      cdp().send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchEnd' ? [] : [{ x, y: y + moved }] });
    await touch('touchStart');
    // Move the finger slowly, because a quick swipe closes the sheet however short it is.
    for (let moved = 0; moved <= px; moved += 4) {
      // One step of 4 px per drawn frame: `pull(60)` sends 16 moves, from 0 to 60, and `pull(200)`
      // sends 51.
      await touch('touchMove', moved);
      await new Promise(requestAnimationFrame);
    }
    await touch('touchEnd');
  };
  await expect.element(title).toBeVisible();
  await pull(60);
  await expect.element(title).toBeVisible();
  await pull(200);
  await expect.element(title).not.toBeInTheDocument();
});

test('if one sheet replaces another and is then closed, the focus returns to the button that opened the first one', async () => {
  // Closing the first sheet clears only `isFirstOpen`, so the second stays mounted. Only the
  // second one calls `close`, which removes both from `App`.
  function Sheets({ close }: { close(): void }) {
    const [hasSecond, setSecond] = useState(false);
    const [isFirstOpen, setFirstOpen] = useState(true);
    return (
      <>
        {isFirstOpen && (
          <BottomSheet title="Menu" onClose={() => setFirstOpen(false)}>
            <Next onPress={() => setSecond(true)} />
          </BottomSheet>
        )}
        {hasSecond && (
          <BottomSheet title="Second" onClose={close}>
            <Button>Inside</Button>
          </BottomSheet>
        )}
      </>
    );
  }
  // This is a component of its own because `useCloseLayer` takes no argument: it has to be called
  // inside the sheet that it should close.
  function Next({ onPress }: { onPress(): void }) {
    const leave = useCloseLayer();
    return (
      <Button
        onClick={() => {
          // The first sheet is told to close before the second one is mounted. The pressed button
          // goes away with its sheet, so it cannot be the place to which the focus returns.
          leave();
          onPress();
        }}
      >
        Next
      </Button>
    );
  }
  root.render(<App>{(close) => <Sheets close={close} />}</App>);
  await button('Open').click();
  await button('Next').click();
  await expect.element(page.getByRole('dialog', { name: 'Menu' })).not.toBeInTheDocument();
  await expect.element(button('Inside')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Inside')).not.toBeInTheDocument();
  await expect.poll(focused).toBe('Open');
});

test('the second half of a double click neither closes the layer that the first half opened, nor presses a button in it', async () => {
  let presses = 0;
  root.render(
    <App>
      {(close) => (
        <FullScreenLayer label="Over all" onClose={close}>
          <button type="button" style={{ position: 'fixed', inset: 0 }} onClick={() => presses++}>
            Erase
          </button>
        </FullScreenLayer>
      )}
    </App>,
  );
  // Erase fills the whole window, so the second click of the pair lands on it wherever Open was.
  await doubleClick(button('Open'));
  await button('Erase').click();
  // Two presses would mean that the second half of the double click got through, and none that the
  // later, separate click was ignored as well.
  expect(presses).toBe(1);

  // The new key makes React discard the old `App`, so `open` starts as false again.
  root.render(<App key="another">{sheet}</App>);
  await doubleClick(button('Open'));
  // The dialog being in the page is not enough, because a sheet that is closing may still be there
  // for a moment.
  expect(page.getByRole('dialog', { name: 'Sheet' }).element()).toHaveAttribute('data-open');
});

test('a question that is asked during a call appears above the call, and Escape closes only the question', async () => {
  root.render(
    <App>
      {(close) => (
        <FullScreenLayer label="Call" stage onClose={close}>
          <Button>Mute</Button>
        </FullScreenLayer>
      )}
    </App>,
  );
  await button('Open').click();
  await expect.element(page.getByRole('dialog', { name: 'Call' })).toBeVisible();

  // Not awaited here, because the promise settles only when the question is answered, which the
  // next step does.
  const first = overlays.confirm({ title: 'End the call?', confirmLabel: 'End' });
  await userEvent.keyboard('{Escape}');
  // Escape answers the question with no, even if its dialog has not loaded yet.
  expect(await first).toBe(false);
  // The title differs from the first one on purpose. A question with the same title and text as
  // one still in the list gets a no at once, without being shown.
  const second = overlays.confirm({ title: 'Really?', confirmLabel: 'Yes' });
  await button('Yes').click();
  expect(await second).toBe(true);
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument();
  await expect.element(page.getByRole('dialog', { name: 'Call' })).toBeVisible();

  // With the question gone, the same key now reaches the call.
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog', { name: 'Call' })).not.toBeInTheDocument();
});

test('a prompt returns the typed text, or null if the user cancels', async () => {
  root.render(<App>{sheet}</App>);
  const typed = overlays.prompt({ title: 'Vault password', masked: true });
  // The field is named after the title if no `label` is given, so the same text may also name the
  // dialog around it. `last` picks the innermost match.
  const field = page.getByLabelText('Vault password').last();
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('secret{Enter}');
  expect(await typed).toBe('secret');
  const left = overlays.prompt({ title: 'Again' });
  await page.getByRole('button', { name: /取消|Cancel/ }).click();
  // Null tells cancelling apart from an empty text, which would be a valid answer.
  expect(await left).toBe(null);
});

test('while a sheet is open, the controls of a call above it can still be used, and F6 moves the focus there and back', async () => {
  let presses = 0;
  // `isRinging || undefined` leaves the attribute out when the call does not ring; false would be
  // written as the text "false", and the attribute would exist.
  const call = (isRinging: boolean) => (
    <AboveLayers>
      <section aria-label="Call" tabIndex={-1}>
        <button
          type="button"
          data-first-stop={isRinging || undefined}
          style={{ position: 'fixed', inset: '0 0 auto', pointerEvents: 'auto' }}
          onClick={() => presses++}
        >
          Mute
        </button>
      </section>
    </AboveLayers>
  );
  // The sheet keeps its place in the tree whatever the arguments are, so it stays open while the
  // call comes, rings and goes.
  const render = (hasCall: boolean, isRinging = false) =>
    root.render(
      <App>
        {(close) => (
          <>
            {sheet(close)}
            {hasCall && call(isRinging)}
          </>
        )}
      </App>,
    );
  render(true);
  await button('Open').click();
  await button('First').click();
  await button('Mute').click();
  expect(presses).toBe(1);
  // Puts the focus back into the sheet, so that F6 has a known place to leave and return to.
  await button('First').click();

  await userEvent.keyboard('{F6}');
  // Without a marked first stop, F6 focuses the section itself and not its button.
  await expect.element(page.getByRole('region', { name: 'Call' })).toHaveFocus();
  await userEvent.keyboard('{F6}');
  expect(focused()).toBe('First');
  // F6 goes to the section, Tab to Mute, and Enter presses it. With the earlier click, that makes
  // two.
  await userEvent.keyboard('{F6}{Tab}{Enter}');
  expect(presses).toBe(2);
  await userEvent.keyboard('{F6}');
  render(true, true);
  // F6 must not be pressed before React has written the mark, or it would go to the section again.
  await expect
    .element(page.getByRole('region', { name: 'Call' }).getByRole('button'))
    .toHaveAttribute('data-first-stop');
  // There is no Tab this time: the focus goes straight to the marked button, so Enter alone makes
  // the third press.
  await userEvent.keyboard('{F6}{Enter}');
  expect(presses).toBe(3);
  // The call disappears while its button has the focus, which then has to fall back to the sheet.
  render(false);
  await expect.poll(focused).toBe('First');
});

test('when a hidden screen is shown again, its sheets and dialogs come back in the same order and with the typed text', async () => {
  // The typed text exists only in this state, so it would be lost if hiding the screen unmounted
  // the dialog.
  function Inner({ onClose }: { onClose(): void }) {
    const [name, setName] = useState('');
    return (
      <FullScreenLayer label="Post" onClose={onClose}>
        <TextField label="Name" value={name} onChange={setName} />
      </FullScreenLayer>
    );
  }
  function Outer() {
    const [isOpen, setOpen] = useState(false);
    return (
      <FullScreenLayer label="Feed" onClose={() => {}}>
        <Button onClick={() => setOpen(true)}>Write</Button>
        {isOpen && <Inner onClose={() => setOpen(false)} />}
      </FullScreenLayer>
    );
  }
  // `Activity` hides `Outer` but keeps its state. The call comes before it in the tree, so the
  // order of the elements alone would not explain which layer ends up on top.
  const draw = (isHere: boolean, isCalled = false) =>
    root.render(
      <OverlayRoot overlays={overlays}>
        {isCalled && <FullScreenLayer label="Call">Ringing</FullScreenLayer>}
        <Activity mode={isHere ? 'visible' : 'hidden'}>
          <Outer />
        </Activity>
      </OverlayRoot>,
    );
  const field = page.getByRole('textbox', { name: 'Name' });
  draw(true);
  await button('Write').click();
  await field.fill('Trip');
  draw(false);
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  draw(false, true);
  await expect.element(page.getByRole('dialog', { name: 'Call' })).toBeVisible();
  // A call has opened while the screen with the dialog was hidden. When that screen is shown again, the dialog lies above the call.
  draw(true, true);
  await expect.element(field).toHaveValue('Trip');
  // Escape has to close Post and not the call. Write can then be clicked, which shows that Feed
  // lies above the call too.
  await userEvent.keyboard('{Escape}');
  await button('Write').click();
  await expect.element(field).toBeVisible();
});

test('while the app is locked, nothing below the lock screen can be used, and everything is still there after unlocking', async () => {
  root.render(<App>{sheet}</App>);
  await button('Open').click();
  // Gives the focus to a known button, to which it must return after unlocking.
  await button('First').click();
  root.render(<App locked>{sheet}</App>);
  // Unlock has no click handler here, so neither press opens the lock. That is done further down
  // by rendering without `locked`.
  await button('Unlock').click();
  await userEvent.keyboard('{Enter}');

  const question = overlays.confirm({ title: 'Asked while locked' });
  // Searches by selector, because `getByRole` passes over elements that are hidden from assistive
  // technology, as a covered dialog may be.
  await expect.poll(() => document.querySelector('[role=alertdialog]')).not.toBe(null);
  // Six presses go beyond the single button of the lock screen, so the focus has a chance to
  // wander. Null stands for the body, when nothing is focused.
  for (let n = 0; n < 6; n++) {
    await userEvent.keyboard('{Tab}');
    expect(['Unlock', null, ''], 'the focus stays out of what is locked').toContain(
      document.activeElement === document.body ? null : focused(),
    );
  }
  // Asks the browser what lies at the middle of the dialog. It must not be the dialog or anything
  // in it.
  const covered = document.querySelector('[role=alertdialog]')!.getBoundingClientRect();
  const top = document.elementFromPoint(covered.x + covered.width / 2, covered.y + covered.height / 2);
  expect(top?.closest('[role=alertdialog]')).toBe(null);
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Unlock')).toBeVisible();

  root.render(<App>{sheet}</App>);
  // Only this Escape may count. If the one pressed under the lock had already answered the
  // question, this one would close the sheet, which is checked below.
  await userEvent.keyboard('{Escape}');
  expect(await question).toBe(false);
  await expect.element(page.getByRole('dialog', { name: 'Sheet' })).toBeVisible();
  await expect.poll(focused).toBe('First');
});

test('a PIN field accepts only digits, also from Chinese keyboards, and reports when the PIN is complete', async () => {
  const complete: string[] = [];
  function Pin() {
    const [pin, setPin] = useState('');
    return <PinField label="PIN" value={pin} onChange={setPin} length={4} onComplete={(all) => complete.push(all)} />;
  }
  root.render(<Pin />);
  // The letter is dropped and the full-width ２ becomes an ordinary 2, which leaves "12".
  await userEvent.fill(page.getByLabelText('PIN'), '1a２');
  await expect.element(page.getByLabelText('PIN')).toHaveValue('12');
  // Typing continues after "12": x is dropped, 3 and 4 complete the PIN, and 5 is one digit too
  // many.
  await userEvent.type(page.getByLabelText('PIN'), 'x345');
  await expect.element(page.getByLabelText('PIN')).toHaveValue('1234');
  // One entry shows that neither the unfinished PIN nor the surplus digit was reported.
  expect(complete).toEqual(['1234']);
});

/**
 * `onPress` does nothing, because the test looks at which element a tap would hit and not at what
 * the press does.
 */
const answer = { label: 'Answer', onPress() {} };
test.each([
  ['a toast', <Toast key="" text="News" action={answer} />],
  ['a banner', <Banner key="" action={answer} />],
  [
    'a full-screen layer',
    <FullScreenLayer key="" label="Call" unasked>
      <Button>{answer.label}</Button>
    </FullScreenLayer>,
  ],
])(
  'a notice or layer that opens without the user’s doing ignores taps in its first moment: %s',
  async (_what, news) => {
    // New elements ignore taps as long as this animation runs. The test ends it below.
    const { style } = document.documentElement;
    style.setProperty('--let-taps-pass', 'let-taps-pass 1000s');
    root.render(<OverlayRoot overlays={overlays}>{news}</OverlayRoot>);
    await expect.element(button('Answer')).toBeVisible();
    // `elementFromPoint` skips elements that let taps pass, so this is false as long as a tap on
    // the middle of the button would go to what lies beneath.
    const isReached = () => {
      const { left, top, width, height } = button('Answer').element().getBoundingClientRect();
      return button('Answer')
        .element()
        .contains(document.elementFromPoint(left + width / 2, top + height / 2));
    };
    expect(isReached()).toBe(false);
    // Jumps to the end of all running animations instead of waiting 1000 s.
    for (const animation of document.getAnimations()) animation.finish();
    await expect.poll(isReached).toBe(true);
    // The property is set on the root element, which `afterEach` does not clean, so it would slow
    // down later tests.
    style.removeProperty('--let-taps-pass');
  },
);
