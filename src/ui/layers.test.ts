import { expect, test } from 'vitest';
import { waitForBack } from './backButton';
import { createLayerStack, LAYERS } from './layers';

test('a layer never lies under one that was open before, and Back closes from the top', () => {
  const layers = createLayerStack();
  const closed: string[] = [];
  const open = (level: keyof typeof LAYERS, name: string) => {
    const layer = layers.open(level, () => {
      closed.push(name);
      layer.leave();
    });
    return layer.zIndex;
  };
  const call = open('fullScreen', 'call');
  const question = open('dialog', 'question');
  const sheet = open('sheet', 'sheet');
  expect(call).toBe(LAYERS.fullScreen);
  expect(question).toBeGreaterThan(call);
  expect(sheet).toBeGreaterThan(question);

  expect([layers.closeTop(), layers.closeTop(), layers.closeTop(), layers.closeTop()]).toEqual([
    true,
    true,
    true,
    false,
  ]);
  expect(closed).toEqual(['sheet', 'question', 'call']);
  expect(open('dialog', 'later')).toBe(LAYERS.dialog);
});

test('what is open inside a layer closes before the layer, and a selection on a bare screen is no layer', () => {
  const layers = createLayerStack();
  const selection = layers.listen(() => {});
  expect(layers.isCovering()).toBe(false);
  selection.leave();
  layers.open('fullScreen', () => {});
  layers.listen(() => {});
  expect([layers.isCovering(), layers.depth()]).toEqual([true, 1]);
});

test('under the lock nothing closes, and what opens meanwhile waits below it', () => {
  const layers = createLayerStack();
  const closed: string[] = [];
  layers.open('sheet', () => closed.push('sheet'));
  const lock = layers.lock();
  layers.open('dialog', () => closed.push('dialog'));
  expect(layers.closeTop()).toBe(true);
  expect(closed).toEqual([]);
  lock.leave();
  layers.closeTop();
  expect(closed).toEqual(['dialog']);
});

test('on Android one Back closes one thing, and with nothing open it leaves the page', () => {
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
  /** As the browser does it: the newest watcher answers and is used up. */
  const pressBack = () => {
    const watcher = [...waiting].at(-1);
    if (!watcher) return 'left the page';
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
  expect(waiting.size).toBe(1);
  expect([pressBack(), pressBack(), pressBack()]).toEqual(['stayed', 'stayed', 'left the page']);
  layers.listen(() => {});
  stop();
  expect(waiting.size).toBe(0);
});
