// `npm test`: installs what is missing, then runs every check, as CI does.
// Words after `--` go to Vitest: `npm test -- --project node contacts`.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { buildAll } from './build.mjs';
import { chromiumPath, firefoxPath, hasWindowless } from './chromium.mjs';
import { install, marker, root } from './install.mjs';

// Whoever serves the app from this shell may have said "production", where React has nothing for tests.
process.env.NODE_ENV = 'test';
// Until then SQLite may still be compiled, and the tests that need it wait.
process.env.WHEN_INSTALLED = marker;

const step = (command, args, options = { stdio: 'inherit' }) =>
  new Promise((done) => {
    const child = spawn(command, args, { cwd: root, ...options });
    child.on('error', () => done(false));
    child.on('close', (code) => done(code === 0));
  });

const missing = {
  Chromium: !process.env.CHROMIUM_PATH && !hasWindowless() && 'chromium chromium-headless-shell',
  Firefox: !firefoxPath() && 'firefox-esr',
  PostgreSQL: !existsSync('/usr/lib/postgresql') && 'postgresql',
};

async function installPrograms() {
  const names = Object.keys(missing).filter((name) => missing[name]);
  if (process.platform !== 'linux' || process.getuid?.() !== 0 || !names.length) return;
  console.log(`Installing ${names.join(', ')} from the system’s packages …`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  // One by one: not every system has all of them.
  const words = names.map((name) => `apt-get install -qq -y ${missing[name]}`);
  await step('sh', ['-c', ['apt-get update -qq', ...words].join('; ')], { stdio: 'ignore', env });
}

// Beside everything that needs none of them.
const programs = installPrograms();
const installed = install();

const bin = (name) => `${root}/node_modules/.bin/${name}`;
const only = process.argv.slice(2);
const checks = only.length
  ? []
  : await Promise.all([
      step(bin('tsc'), ['--noEmit']),
      // The service worker is no page: nothing of a window is there.
      step(bin('tsc'), ['--noEmit', '-p', 'src/sw']),
      step(bin('biome'), ['check', '.']),
      step(process.execPath, ['scripts/layers.mjs']),
      // Meanwhile. The tests that need it try again, and say what is wrong.
      buildAll().catch(() => {}),
    ]);
async function giveUp(reason) {
  // The next time needs what is being installed.
  await installed;
  console.log(reason);
  process.exit(1);
}
if (checks.includes(false)) await giveUp('0 passed, 1 failed');
await programs;
if (!chromiumPath())
  await giveUp('The tests need Chromium. Install it (Debian: apt-get install chromium) or set CHROMIUM_PATH to it.');
if (!firefoxPath()) {
  console.warn(
    'Firefox is missing, so nothing is tried in it. Install it (Debian: apt-get install firefox-esr) or set FIREFOX_PATH.',
  );
}
// As by Ctrl+C, where SQLite cannot be compiled.
const failed = new AbortController();
process.on('exit', () => failed.abort());
const options = { stdio: 'inherit', signal: failed.signal, killSignal: 'SIGINT' };
const [passed] = await Promise.all([step(bin('vitest'), ['run', ...only], options), installed]);
process.exit(passed ? 0 : 1);
