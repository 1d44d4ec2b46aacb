import { inject } from 'vitest';

const notPrepared = inject('notPrepared');
if (notPrepared) throw new Error(`The people of the tests are missing: ${notPrepared}`);
