// `npm start` installs missing packages, builds the app, and serves page and gateway on one address.
import { buildAll } from './build.mjs';
import { install } from './install.mjs';

// npm starts this process through a shell. When npm is stopped, the shell ends without telling this process. So watch whether the shell
// still exists.
const shell = process.ppid;
if (process.env.npm_lifecycle_event === 'start') {
  const watch = setInterval(() => {
    if (process.ppid === shell) return;
    clearInterval(watch);
    process.kill(process.pid, 'SIGTERM');
  }, 500);
  watch.unref();
}

const installed = install();
try {
  await buildAll();
} catch (error) {
  if (error.code !== 'EACCES') throw error;
  console.error('This user may not build Halvex here. Start it once as the owner of this folder.');
  process.exit(1);
} finally {
  await installed;
}
await import('../build/server/main.js');
