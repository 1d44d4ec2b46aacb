/** Runs before all tests: builds the app, and signs up the test users. */
import { buildAll } from '../scripts/build.mjs';
import { reportSignUpFailure, signUpPeople } from './signUpPeople';

/** The users sign up while the first tests run. Tests that need them wait, and a failure here must not stop the others. */
export default async function prepare() {
  try {
    await buildAll();
  } catch (error) {
    return reportSignUpFailure(error);
  }
  const signingUp = import('../scripts/needSqlite').then(signUpPeople).catch(reportSignUpFailure);
  return () => signingUp;
}
