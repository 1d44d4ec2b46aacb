// `npm start`: installs what is missing, builds, and serves page and gateway on one address.
import { buildAll } from './build.mjs';
import { install } from './install.mjs';

install();
await buildAll();
await import('../build/server/main.js');
