/** Adds the interface texts that the app loads when an account is opened, because most tests need them. */
import { addTexts } from '../src/foundation/texts/catalogs';
import { sessionTexts } from '../src/foundation/texts/sessionTexts';

addTexts(sessionTexts);
