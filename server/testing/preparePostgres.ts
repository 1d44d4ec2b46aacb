/** One server for all tests that run with PostgreSQL; each gateway has a database of its own on it. */
import type { TestProject } from 'vitest/node';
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
  project.provide('postgresUrl', postgres?.url);
  return () => postgres?.stop();
}
