/** Skips the tests of a file if PostgreSQL is not installed, because with SQLite they have run already. */
import { beforeEach, inject } from 'vitest';

beforeEach(({ skip }) => {
  skip(!inject('postgresUrl'), 'PostgreSQL is not installed');
});
