/** Tests draw and say what is there once an account is open. */
import { addTexts } from '../src/foundation/texts/catalogs';
import { sessionTexts } from '../src/foundation/texts/sessionTexts';

addTexts(sessionTexts);
