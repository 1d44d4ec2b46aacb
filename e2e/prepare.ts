/** Runs before all tests: builds the app, and signs up the test users. */
import { buildAll } from '../scripts/build.mjs';
import { giveUpOnPeople, signUpPeople } from './signUpPeople';

/** The users sign up while the first tests run. Tests that need them wait, and a failure here must not stop the others. */
export default async function prepare() {
  try {
    await buildAll();
  } catch (error) {
    return giveUpOnPeople(error);
  }
  const signingUp = import('../scripts/needSqlite').then(signUpPeople).catch(giveUpOnPeople);
  return () => signingUp;
}
