/** The tests drive the built app, so it is built once before them. */
import { buildAll } from '../scripts/build.mjs';

export default buildAll;
