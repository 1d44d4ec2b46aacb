/** Versions of Node before 22.13 have to compile SQLite after the installation. Tests that need it wait here until it is ready. */
import { existsSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

const { WHEN_INSTALLED } = process.env;
while (WHEN_INSTALLED && !existsSync(WHEN_INSTALLED)) await wait(200);
