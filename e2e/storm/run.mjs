// `node e2e/storm/run.mjs` runs the storm test with a hundred random schedules of 30 seconds. `--runs 1 --seed 7 --seconds 10` runs only
// the schedule with the seed 7, for 10 seconds. `--tabs 20` instead opens a second tab twenty times, while a friend writes.
import { createWriteStream, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { createServer } from 'vite';
import { buildAll } from '../../scripts/build.mjs';
import { launchOptions } from '../../scripts/chromium.mjs';
import { root } from '../../scripts/install.mjs';

/**
 * The values arrive as text. Only "tabs" has no default, so its presence selects the other test.
 */
const { values } = parseArgs({
  options: {
    runs: { type: 'string', default: '100' },
    seed: { type: 'string', default: '1' },
    seconds: { type: 'string', default: '30' },
    together: { type: 'string', default: '2' },
    tabs: { type: 'string' },
  },
});
const [runs, first, seconds, together] = ['runs', 'seed', 'seconds', 'together'].map((name) => Number(values[name]));

await buildAll();
/**
 * Vite serves no page here. In middleware mode it opens no port of its own, and is used to load
 * the TypeScript modules of the test into Node.
 */
const vite = await createServer({ root, configFile: false, server: { middlewareMode: true, ws: false, watch: null } });
const { storm } = await vite.ssrLoadModule('/e2e/storm/storm.ts');
const { chromium } = await import('playwright');
// This branch ends the process itself, so no random schedule runs after it. Its exit code is 1 if
// any start went wrong.
if (values.tabs) {
  const { secondTab } = await vite.ssrLoadModule('/e2e/storm/secondTab.ts');
  const browser = await chromium.launch(launchOptions());
  const wrong = await secondTab(browser, Number(values.tabs), console.log);
  console.log(`${values.tabs - wrong} of ${values.tabs} starts went well`);
  process.exit(wrong ? 1 : 0);
}

const logs = join(root, 'build', 'storm');
mkdirSync(logs, { recursive: true });

/**
 * Shared by all workers, which take their seeds from it.
 */
let next = first;
let failed = 0;
async function work() {
  const browser = await chromium.launch(launchOptions());
  while (next < first + runs) {
    // No await stands between the check and this step, so two workers cannot take the same seed.
    // With --seed 7 --runs 3, the seeds are 7, 8 and 9.
    const seed = next++;
    const file = createWriteStream(join(logs, `${seed}.log`));
    const log = (line) => file.write(`${line}\n`);
    // A schedule that throws counts as one with a single problem, its stack trace, so the worker
    // goes on with the next seed.
    const problems = await storm({ browser, seed, forMs: seconds * 1000, log }).catch((error) => [String(error.stack)]);
    for (const problem of problems) log(`PROBLEM ${problem}`);
    file.end();
    if (problems.length) failed++;
    console.log(`seed ${seed}: ${problems.length ? `\n  ${problems.join('\n  ')}` : 'all agree'}`);
  }
  await browser.close();
}
// Calls the worker "together" times, each with its own browser. A worker that finds no seed left
// closes its browser and ends.
await Promise.all(Array.from({ length: together }, work));
await vite.close();
console.log(`${runs - failed} of ${runs} agree. What happened lies in ${logs}`);
process.exit(failed ? 1 : 0);
