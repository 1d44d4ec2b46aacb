/** What all tests share: the built app, and people who have an account already. */
import { buildAll } from '../scripts/build.mjs';
import { signUpPeople } from './people';

export default async function prepare() {
  await buildAll();
  await signUpPeople();
}
