/** Tests which build of the page people get while gateways are being updated. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, inject, test } from 'vitest';
import { replaceBuild } from '../scripts/build.mjs';
import type { Gateway } from './gateway';
import { createDatabase } from './testing/postgres';
import { runGateway, temporaryFolder } from './testing/runGateway';

const DAY_MS = 86_400_000;

function install(appDir: string, n: number) {
  const next = `${appDir}.next`;
  mkdirSync(join(next, 'assets'), { recursive: true });
  writeFileSync(join(next, 'index.html'), `page ${n}`);
  writeFileSync(join(next, 'version.json'), JSON.stringify({ build: `${n}`.repeat(16) }));
  writeFileSync(join(next, 'assets', `${n}.js`), `script ${n}`);
  replaceBuild(appDir, next);
}
const ask = async ({ origin }: Gateway, path: string) => {
  const answer = await fetch(origin + path);
  return answer.ok ? answer.text() : answer.status;
};
/**
 * Requests the scripts of these builds from a gateway. Returns the script of each build, or the status of the error if the gateway no
 * longer has it.
 */
const scripts = (gateway: Gateway, builds: number[]) => Promise.all(builds.map((n) => ask(gateway, `/assets/${n}.js`)));

test('a single gateway serves a new build immediately, and keeps the scripts of the three builds before it', async () => {
  const appDir = join(temporaryFolder(), 'app');
  for (const n of [0, 1, 2, 3]) install(appDir, n);
  const gateway = await runGateway({ appDir });
  expect(await ask(gateway, '/')).toBe('page 3');
  expect(await scripts(gateway, [0, 1, 2, 3])).toEqual(['script 0', 'script 1', 'script 2', 'script 3']);
  expect(await ask(gateway, '/.former/index.html')).toBe(404);
  await gateway.stop();

  // Installing the same build twice does not delete an older build.
  for (const n of [4, 4]) install(appDir, n);
  const next = await runGateway({ appDir });
  expect(await ask(next, '/')).toBe('page 4');
  expect(await scripts(next, [0, 1, 4])).toEqual([404, 'script 1', 'script 4']);
});

test.runIf(inject('postgresUrl'))('several gateways serve the newest build that all of them have', async () => {
  const databaseUrl = await createDatabase(inject('postgresUrl')!);
  const folders = [0, 1, 2].map(() => join(temporaryFolder(), 'app'));
  const gateways: Gateway[] = [];
  const start = async (i: number) => {
    gateways[i] = await runGateway({ databaseUrl, appDir: folders[i] });
  };
  const update = async (i: number, n: number) => {
    await gateways[i]?.stop();
    install(folders[i]!, n);
    await start(i);
  };
  const shown = () => Promise.all(gateways.map((gateway) => ask(gateway, '/')));
  const all = (n: number) => gateways.map(() => `page ${n}`);
  for (const i of [0, 1, 2]) await update(i, 0);

  await update(0, 1);
  // The host installs a corrected build on the first gateway before the other gateways got the faulty one.
  await update(0, 2);
  await update(1, 2);
  expect(await shown()).toEqual(all(0));
  expect(await ask(gateways[0]!, '/version.json')).toBe('{"build":"0000000000000000"}');
  await update(2, 2);
  await expect.poll(shown).toEqual(all(2));

  // The host installs an older build on this gateway, which the other gateways never had.
  await update(0, 1);
  expect(await shown()).toEqual(all(2));
  await update(0, 2);

  // The third gateway is never updated. Later it is stopped for good.
  await update(0, 3);
  await update(1, 3);
  expect(await ask(gateways[0]!, '/')).toBe('page 2');
  await gateways[0]!.advance(DAY_MS + 1);
  expect(await ask(gateways[0]!, '/')).toBe('page 3');
  expect(await ask(gateways[1]!, '/')).toBe('page 2');
  await gateways[2]!.stop();
  await expect.poll(() => ask(gateways[1]!, '/')).toBe('page 3');
});
