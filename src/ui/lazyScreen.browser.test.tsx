/*
 * Draws lazily loaded screens in a real page and checks what the user sees before, during and
 * after loading. The loaders are functions that the tests control: they succeed, wait or fail on
 * demand. Failures that reach React end in `Boundary`, which turns them into text, so the tests
 * can tell a placeholder, a screen and an error apart by the page's text alone.
 */
import { Component, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { lazyScreen } from './lazyScreen';

let root: Root;
beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  // Otherwise a faked `onLine`, `fetch` or `console.error` would carry over into the next test.
  vi.restoreAllMocks();
});

const Chat = ({ name }: { name: string }) => <p>Chat with {name}</p>;
const seen = () => document.body.textContent?.trim();

/**
 * Shows its children until one of them throws while it is drawn, and from then on the message of
 * that error.
 */
class Boundary extends Component<{ children: ReactNode }> {
  override state = { message: '' };
  static getDerivedStateFromError = ({ message }: Error) => ({ message });
  override render = () => this.state.message || this.props.children;
}

test('a preloaded screen is drawn immediately, and other screens show a placeholder until they are loaded', async () => {
  const Ahead = lazyScreen(async () => Chat);
  await Ahead.preload();
  // `flushSync` makes React draw before the next line, so a placeholder that appears even briefly
  // would be noticed.
  flushSync(() => root.render(<Ahead name="Ada" />));
  expect(seen()).toBe('Chat with Ada');

  // Does nothing until the loader runs and replaces it with the function that completes the
  // loading.
  let arrive = (_: typeof Chat) => {};
  const Late = lazyScreen(
    () =>
      new Promise<typeof Chat>((resolve) => {
        arrive = resolve;
      }),
    () => 'Coming',
  );
  flushSync(() => root.render(<Late name="Ben" />));
  expect(seen()).toBe('Coming');
  arrive(Chat);
  await expect.poll(seen).toBe('Chat with Ben');
});

test('text that the user typed into a screen is kept when the screen’s file is loaded again', async () => {
  // Each load returns a new component function. If React were given the new one, it would replace
  // the input and lose its text.
  const Form = lazyScreen(async () => () => <input />);
  await Form.preload();
  flushSync(() => root.render(<Form />));
  document.querySelector('input')!.value = 'half a word';
  await Form.preload();
  flushSync(() => root.render(<Form />));
  expect(document.querySelector('input')!.value).toBe('half a word');
});

test('without a network, a screen waits for its file; with a network, a file that cannot be loaded is an error', async () => {
  const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  const load = vi.fn<() => Promise<typeof Chat>>().mockRejectedValue(new Error('not found'));
  const Far = lazyScreen(load, () => 'Coming');
  root.render(
    <Boundary>
      <Far name="Ada" />
    </Boundary>,
  );
  // A second call proves that the failed load was repeated and not reported.
  await expect.poll(() => load.mock.calls.length).toBeGreaterThan(1);
  expect(seen()).toBe('Coming');

  // Now the connection does not work, but the browser still says that it is online.
  const fetching = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
  onLine.mockReturnValue(true);
  const before = load.mock.calls.length;
  // Asks for at least two further calls, so a single attempt that was already due is not enough.
  await expect.poll(() => load.mock.calls.length).toBeGreaterThan(before + 1);
  expect(seen()).toBe('Coming');

  vi.spyOn(console, 'error').mockReturnValue();
  // Requests work again while `load` still fails, so now the error has to reach the boundary.
  fetching.mockRestore();
  await expect.poll(seen).toBe('not found');
});

test('if the connection breaks while a screen’s file is loading, the file is loaded again', async () => {
  // Only the first call fails. Without another attempt, the boundary would show "not found".
  const load = vi.fn(async () => Chat).mockRejectedValueOnce(new Error('not found'));
  const Late = lazyScreen(load);
  root.render(
    <Boundary>
      <Late name="Ada" />
    </Boundary>,
  );
  await expect.poll(seen).toBe('Chat with Ada');
});
