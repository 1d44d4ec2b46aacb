/*
 * Checks the order in which layers cover each other and close, first on the stack alone and then
 * together with the Back button of a simulated Android browser. Layers do not leave the stack by
 * themselves: the `close` callback given to `open` has to call `leave`. Some tests do that, while
 * others only record the call.
 */
import { expect, test } from 'vitest';
import { waitForBack } from './backButton';
import { createLayerStack, MIN_Z_INDEX_BY_LAYER_TYPE } from './layers';

test('a new sheet or dialog always lies above the open ones, and Back closes the topmost one first', () => {
  const layers = createLayerStack();
  const closed: string[] = [];
  const open = (level: keyof typeof MIN_Z_INDEX_BY_LAYER_TYPE, name: string) => {
    // The callback may use `layer` before this statement is complete, because it runs only when
    // the layer is closed.
    const layer = layers.open(level, () => {
      closed.push(name);
      layer.leave();
    });
    return layer.zIndex;
  };
  const call = open('fullScreen', 'call');
  const question = open('dialog', 'question');
  const sheet = open('sheet', 'sheet');
  expect(call).toBe(MIN_Z_INDEX_BY_LAYER_TYPE.fullScreen);
  // The question gets 301 and the sheet 302, one more than the layer below, although their own
  // minimums are 130 and 110.
  expect(question).toBeGreaterThan(call);
  expect(sheet).toBeGreaterThan(question);

  expect([layers.closeTop(), layers.closeTop(), layers.closeTop(), layers.closeTop()]).toEqual([
    true,
    true,
    true,
    false,
  ]);
  expect(closed).toEqual(['sheet', 'question', 'call']);
  // With the stack empty again, the numbers start from the minimum and do not keep growing.
  expect(open('dialog', 'later')).toBe(MIN_Z_INDEX_BY_LAYER_TYPE.dialog);
});

test('unlike an open sheet or dialog, a selection of messages does not count as covering the screen', () => {
  const layers = createLayerStack();
  const selection = layers.listen(() => {});
  expect(layers.isCovering()).toBe(false);
  selection.leave();
  layers.open('fullScreen', () => {});
  // The selection is now the last entry, so the full-screen layer must be found further down.
  layers.listen(() => {});
  expect([layers.isCovering(), layers.depth()]).toEqual([true, 1]);
});

test('while the app is locked, Back closes nothing, and new sheets and dialogs open below the lock screen', () => {
  const layers = createLayerStack();
  const closed: string[] = [];
  layers.open('sheet', () => closed.push('sheet'));
  const lock = layers.lock();
  layers.open('dialog', () => closed.push('dialog'));
  // The result is true because the lock screen itself is the top entry, and its `close` does
  // nothing.
  expect(layers.closeTop()).toBe(true);
  expect(closed).toEqual([]);
  lock.leave();
  layers.closeTop();
  expect(closed).toEqual(['dialog']);
});

test('on Android, each press on Back closes one sheet or dialog, or leaves the page if none is open', () => {
  const waiting = new Set<FakeWatcher>();
  class FakeWatcher {
    onclose: (() => void) | null = null;
    constructor() {
      waiting.add(this);
    }
    destroy() {
      waiting.delete(this);
    }
  }
  /** Does what the browser does after a press on Back: tells the newest CloseWatcher, which cannot be used again. */
  const pressBack = () => {
    const watcher = [...waiting].at(-1);
    if (!watcher) return 'left the page';
    // Removed before `onclose` runs, so a watcher that is created during that call remains as the
    // newest.
    waiting.delete(watcher);
    watcher.onclose?.();
    return 'stayed';
  };
  const layers = createLayerStack();
  const stop = waitForBack(layers, {
    CloseWatcher: FakeWatcher as unknown as typeof CloseWatcher,
    navigator: { userAgent: 'Mozilla/5.0 (Linux; Android 16)' },
  });
  for (const level of ['sheet', 'dialog'] as const) {
    const layer = layers.open(level, () => layer.leave());
  }
  // Two layers are open, but they share one watcher.
  expect(waiting.size).toBe(1);
  expect([pressBack(), pressBack(), pressBack()]).toEqual(['stayed', 'stayed', 'left the page']);
  // Leaves something open, so that `stop` is tested while Back could still close it.
  layers.listen(() => {});
  stop();
  expect(waiting.size).toBe(0);
});
