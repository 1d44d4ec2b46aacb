/** Adds the texts that the app loads with an open account, because most tests need them. */
import { addTexts } from '../src/foundation/texts/catalogs';
import { sessionTexts } from '../src/foundation/texts/sessionTexts';

addTexts(sessionTexts);
