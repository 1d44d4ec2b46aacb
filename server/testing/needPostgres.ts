/** Some tests say nothing without PostgreSQL: on SQLite they have run already. */
import { beforeEach, inject } from 'vitest';

beforeEach(({ skip }) => {
  skip(!inject('postgresUrl'), 'PostgreSQL is not installed');
});
