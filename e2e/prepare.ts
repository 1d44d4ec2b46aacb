/** What all tests share: the built app, and people who have an account already. */
import type { TestProject } from 'vitest/node';
import { buildAll } from '../scripts/build.mjs';
import { signUpPeople } from './signUpPeople';

declare module 'vitest' {
  interface ProvidedContext {
    /** Why the tests in here cannot run. Thrown, it would end all others as well. */
    notPrepared?: string;
  }
}

export default async function prepare(project: TestProject) {
  try {
    await buildAll();
    await signUpPeople();
  } catch (error) {
    console.error(error);
    project.provide('notPrepared', String(error));
  }
}
