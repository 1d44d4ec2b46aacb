/** Before Node 22.13 SQLite is compiled once, after the packages are there. Meanwhile `npm test` begins with what needs none. */
import { existsSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

const { WHEN_INSTALLED } = process.env;
while (WHEN_INSTALLED && !existsSync(WHEN_INSTALLED)) await wait(200);
