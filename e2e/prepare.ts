/** Runs before all tests: builds the app, and begins to sign up the test users. */
import { buildAll } from '../scripts/build.mjs';
import { reportSignUpFailure, signUpPeople } from './signUpPeople';

/**
 * The test users sign up while the first tests run. Tests that need these users wait for them. If signing up fails, the other tests still
 * run.
 */
export default async function prepare() {
  try {
    await buildAll();
  } catch (error) {
    return reportSignUpFailure(error);
  }
  const signingUp = import('../scripts/needSqlite').then(signUpPeople).catch(reportSignUpFailure);
  return () => signingUp;
}
