import { expect, test } from 'vitest';
import { createBrowser, createWorld } from './testing/simulatedTabs';

const start = { httpBase: 'https://gw', requireStored: false, locale: 'en', nativeShell: false } as const;

test('starts', async () => {
  const world = createWorld(1);
  const browser = createBrowser(world, async () => new Response('{}', { status: 404 }));
  const a = browser.openTab();
  const t0 = world.now();
  const init = await world.value(a.ask('INIT', { ...start, nickname: 'Al' }));
  console.log(world.now() - t0, JSON.stringify(init).slice(0, 300), a.notices);
  const b = browser.openTab();
  const initB = await world.value(b.ask('INIT', { ...start, requireStored: true }));
  expect(initB.identity).toEqual(init.identity);
  expect(initB.isLeader).toBe(false);
  a.close();
  await world.until(b.isLeader, 'b leads');
  console.log(world.now() - t0);
  console.log(await world.value(b.ask('PUBLIC_BUNDLE', {})).then((x) => x.spkRotated));
});
