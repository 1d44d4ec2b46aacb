// `npm test` installs missing packages, then runs every check that CI runs. With arguments after `--`, only Vitest runs, and gets them:
// `npm test -- --project node contacts`.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { buildAll } from './build.mjs';
import { chromiumPath, firefoxPath, hasWindowless } from './chromium.mjs';
import { install, marker, root } from './install.mjs';

// The shell may have set NODE_ENV to "production", but React offers its test functions only in other modes.
process.env.NODE_ENV = 'test';
// This file appears when SQLite has been compiled. Tests that need SQLite wait for it.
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
  // Install one package at a time, because not every system offers all of them, and apt-get installs none if one is unknown.
  const words = names.map((name) => `apt-get install -qq -y ${missing[name]}`);
  await step('sh', ['-c', ['apt-get update -qq', ...words].join('; ')], { stdio: 'ignore', env });
}

// Browsers and PostgreSQL are installed while the first checks run, which don't need them.
const programs = installPrograms();
const installed = install();

const bin = (name) => `${root}/node_modules/.bin/${name}`;
const only = process.argv.slice(2);
const checks = only.length
  ? []
  : await Promise.all([
      step(bin('tsc'), ['--noEmit']),
      // The service worker has TypeScript settings of its own, because it has no `window` and no page.
      step(bin('tsc'), ['--noEmit', '-p', 'src/sw']),
      step(bin('biome'), ['check', '.']),
      step(process.execPath, ['scripts/layers.mjs']),
      // Build the app while the other checks run. Errors are ignored here, because the tests that need the build repeat it and report them.
      buildAll().catch(() => {}),
    ]);
async function giveUp(reason) {
  // Wait until all packages are installed. Otherwise the next run would have to install them from the beginning.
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
// If SQLite cannot be compiled, this process ends. Stop Vitest then, as Ctrl+C would.
const failed = new AbortController();
process.on('exit', () => failed.abort());
const options = { stdio: 'inherit', signal: failed.signal, killSignal: 'SIGINT' };
const [passed] = await Promise.all([step(bin('vitest'), ['run', ...only], options), installed]);
process.exit(passed ? 0 : 1);
