import { setTimeout as wait } from 'node:timers/promises';
import { howPeopleCame } from './people';

let end = howPeopleCame();
for (; !end; end = howPeopleCame()) await wait(200);
if (end.problem) throw new Error(`The people of the tests are missing: ${end.problem}`);
