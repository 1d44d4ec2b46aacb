import type { TextKey } from './texts/catalogs';
import { type TextParams, translate } from './translate';

/** Its message is a sentence for the user, in their language. `errorMessageFor` shows it as it is. */
export class ErrorForUser extends Error {
  constructor(key: TextKey, params?: TextParams) {
    super(translate(key, params));
  }
}
