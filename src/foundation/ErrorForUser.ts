import type { TextKey } from './texts/catalogs';
import { type TextParams, translate } from './translate';

/** An error whose message is a translated sentence for the user. `errorMessageFor` shows it unchanged. */
export class ErrorForUser extends Error {
  constructor(key: TextKey, params?: TextParams) {
    super(translate(key, params));
  }
}
