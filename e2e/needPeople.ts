import { setTimeout as wait } from 'node:timers/promises';
import { readSignUpResult } from './people';

let end = readSignUpResult();
for (; !end; end = readSignUpResult()) await wait(200);
if (end.problem) throw new Error(`The people of the tests are missing: ${end.problem}`);
