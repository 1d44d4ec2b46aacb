/** What all tests share: the built app, and people who have an account already. */
import { buildAll } from '../scripts/build.mjs';
import { giveUpOnPeople, signUpPeople } from './signUpPeople';

/** People sign up while the tests run that need none of them; `needPeople` waits. A failure there must not end the others. */
export default async function prepare() {
  try {
    await buildAll();
  } catch (error) {
    return giveUpOnPeople(error);
  }
  const signingUp = import('../scripts/needSqlite').then(signUpPeople).catch(giveUpOnPeople);
  return () => signingUp;
}
