/** Starts one PostgreSQL server before all tests that need it. Each test gets databases of its own on this server. */
import type { TestProject } from 'vitest/node';
import { openPostgres } from '../store/postgres/postgresStore';
import { startPostgres } from './postgres';

declare module 'vitest' {
  interface ProvidedContext {
    postgresUrl?: string;
  }
}

export default async function prepare(project: TestProject) {
  const postgres = await startPostgres();
  if (!postgres && process.env.CI) throw new Error('PostgreSQL is missing, which the tests of the gateway need here');
  if (!postgres)
    console.warn('PostgreSQL is not installed (Debian: apt-get install postgresql): its tests are left out');
  // PostgreSQL creates each new database as a copy of `template1`. So if the tables are created there now, every test gets them without any
  // work.
  if (postgres) await (await openPostgres({ url: new URL('template1', postgres.url).href, report: () => {} })).close();
  project.provide('postgresUrl', postgres?.url);
  return () => postgres?.stop();
}
