/*
 * Drives `followKeyboard` with a fake page, whose viewport is a plain `EventTarget`, and reads
 * back the two CSS properties that it sets.
 */
import { expect, test } from 'vitest';
import { followKeyboard } from './followKeyboard';

test('the frame fills what a keyboard leaves of the page, and the whole page otherwise', () => {
  const seen = Object.assign(new EventTarget(), { height: 800, offsetTop: 0, scale: 1 });
  const properties = new Map<string, string>();
  const style = {
    setProperty: (name: string, value: string) => properties.set(name, value),
    removeProperty: (name: string) => properties.delete(name),
  };
  const page = { innerHeight: 800, visualViewport: seen, document: { documentElement: { style } } };
  const stop = followKeyboard(page as unknown as Window);
  const after = (change: Partial<typeof seen>) => {
    Object.assign(seen, change).dispatchEvent(new Event('resize'));
    return [properties.get('--seen-top'), properties.get('--seen-bottom')];
  };
  const whole = [undefined, undefined];
  expect(after({ height: 760 }), 'the address bar').toEqual(whole);
  // 800 - 460 leaves 340 px covered. The page is pushed up by 100 of them, so 240 remain at the
  // bottom.
  expect(after({ height: 460, offsetTop: 100 }), 'a keyboard that pushed the page up').toEqual(['100px', '240px']);
  expect(after({ height: 400, offsetTop: 0, scale: 2 }), 'a magnified page').toEqual(whole);
  // Sets the properties once more, so that the empty map below proves that `stop` removes them.
  after({ height: 460, scale: 1 });
  stop();
  expect(properties.size).toBe(0);
});
