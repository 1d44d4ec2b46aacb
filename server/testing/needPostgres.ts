/**
 * Import this in a test file that is run again with PostgreSQL. If PostgreSQL is not installed, its tests are skipped, because they have
 * already run with SQLite.
 */
import { beforeEach, inject } from 'vitest';

beforeEach(({ skip }) => {
  skip(!inject('postgresUrl'), 'PostgreSQL is not installed');
});
