import { beforeEach, expect, test } from 'vitest';
import { ErrorForUser } from './ErrorForUser';
import { errorMessageFor } from './errorMessageFor';
import type { TextKey } from './texts/catalogs';
import { setLocale, translate } from './translate';

beforeEach(() => setLocale('en'));

const TEST_FALLBACK_ERROR_TEXT = 'Save failed';

test.each<[error: unknown, text: string]>([
  [undefined, TEST_FALLBACK_ERROR_TEXT],
  [42, TEST_FALLBACK_ERROR_TEXT],
  [new Error('  '), TEST_FALLBACK_ERROR_TEXT],
  [' NO_SESSION ', 'Encrypted session is not established'],
  ['no_session', TEST_FALLBACK_ERROR_TEXT],
  [new Error('decryption failure or authentication tag mismatch'), 'Wrong password, or the file is damaged'],
  ['the authentication tag mismatch was found late', 'Wrong password, or the file is damaged'],
  ['handshake rejected: Suite Mismatch', 'Crypto suite mismatch — downgrade is not allowed'],
  ['handshake rejected: whatever', TEST_FALLBACK_ERROR_TEXT],
  ['prekey_http:503', 'Could not start encryption (error 503)'],
  ['PREKEY_HTTP:', TEST_FALLBACK_ERROR_TEXT],
  ['blob 404', 'Could not download media (404)'],
  ['SOME_NEW_CODE', TEST_FALLBACK_ERROR_TEXT],
  [new TypeError('Failed to fetch'), TEST_FALLBACK_ERROR_TEXT],
  ['media_v1 has too many chunks', TEST_FALLBACK_ERROR_TEXT],
  [
    new DOMException('A requested file could not be found', 'NotFoundError'),
    'This file cannot be read. Please choose it again',
  ],
  ['群人数上限为 200 人', '群人数上限为 200 人'],
  ['TypeError: 出错了', TEST_FALLBACK_ERROR_TEXT],
])('the error "%s" is shown as "%s"', (error, text) => {
  expect(errorMessageFor(error, 'profile.saveFail')).toBe(text);
});

test('an error that was written for the user is shown unchanged, in both languages', () => {
  for (const locale of ['en', 'zh'] as const) {
    setLocale(locale);
    const error = new ErrorForUser('mediaErr.tooLarge', { mb: 23 });
    expect(errorMessageFor(error, 'profile.saveFail')).toBe(translate('mediaErr.tooLarge', { mb: 23 }));
  }
});

test.each<[fallbackKey: TextKey, shown: TextKey]>([
  ['account.importFail', 'cryptoErr.badJson'],
  ['reset.title', 'reset.title'],
])(
  'an error about invalid JSON is only explained to a user who imports an account: %s becomes %s',
  (fallbackKey, shown) => {
    for (const broken of ['hello', '{"a":', '<html>']) {
      let error: unknown;
      try {
        JSON.parse(broken);
      } catch (thrown) {
        error = thrown;
      }
      expect(errorMessageFor(error, fallbackKey), broken).toBe(translate(shown));
    }
  },
);
