// `npm test`: installs what is missing, then runs every check, as CI does.
// Words after `--` go to Vitest: `npm test -- --project node contacts`.
import { execFileSync, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { buildAll } from './build.mjs';
import { install, root } from './install.mjs';

install();
// Whoever serves the app from this shell may have said "production", where React has nothing for tests.
process.env.NODE_ENV = 'test';
const { chromiumPath, hasWindowless } = await import('./chromium.mjs');

const missing = {
  Chromium: !process.env.CHROMIUM_PATH && !hasWindowless() && ['chromium', 'chromium-headless-shell'],
  PostgreSQL: !existsSync('/usr/lib/postgresql') && ['postgresql'],
};
const apt = (...words) =>
  execFileSync('apt-get', [...words, '-qq'], {
    stdio: 'ignore',
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
const canInstall = process.platform === 'linux' && process.getuid?.() === 0;
for (const [name, packages] of Object.entries(missing)) {
  if (!canInstall || !packages) continue;
  console.log(`Installing ${name} from the system’s packages …`);
  try {
    apt('update');
    apt('install', '-y', ...packages);
  } catch {}
}
if (!chromiumPath()) {
  console.error('The tests need Chromium. Install it (Debian: apt-get install chromium) or set CHROMIUM_PATH to it.');
  process.exit(1);
}

const bin = (name) => `${root}/node_modules/.bin/${name}`;
const step = (command, args) =>
  new Promise((done) => {
    const child = spawn(command, args, { cwd: root, stdio: 'inherit' });
    child.on('close', (code) => done(code === 0));
  });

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
if (checks.includes(false)) {
  console.log('0 passed, 1 failed');
  process.exit(1);
}
process.exit((await step(bin('vitest'), ['run', ...only])) ? 0 : 1);
