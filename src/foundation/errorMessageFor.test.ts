import { beforeEach, expect, test } from 'vitest';
import { ErrorForUser } from './ErrorForUser';
import { errorMessageFor } from './errorMessageFor';
import type { TextKey } from './texts/catalogs';
import { setLocale, translate } from './translate';

beforeEach(() => setLocale('en'));

const FALLBACK_TEXT = 'Save failed';

test.each<[error: unknown, text: string]>([
  [undefined, FALLBACK_TEXT],
  [42, FALLBACK_TEXT],
  [new Error('  '), FALLBACK_TEXT],
  [' NO_SESSION ', 'Encrypted session is not established'],
  ['no_session', FALLBACK_TEXT],
  [new Error('decryption failure or authentication tag mismatch'), 'Wrong password, or the file is damaged'],
  ['the authentication tag mismatch was found late', 'Wrong password, or the file is damaged'],
  ['handshake rejected: Suite Mismatch', 'Crypto suite mismatch — downgrade is not allowed'],
  ['handshake rejected: whatever', FALLBACK_TEXT],
  ['prekey_http:503', 'Could not start encryption (error 503)'],
  ['PREKEY_HTTP:', FALLBACK_TEXT],
  ['blob 404', 'Could not download media (404)'],
  ['SOME_NEW_CODE', FALLBACK_TEXT],
  [new TypeError('Failed to fetch'), FALLBACK_TEXT],
  ['media_v1 has too many chunks', FALLBACK_TEXT],
  [
    new DOMException('A requested file could not be found', 'NotFoundError'),
    'This file cannot be read. Please choose it again',
  ],
  ['群人数上限为 200 人', '群人数上限为 200 人'],
  ['TypeError: 出错了', FALLBACK_TEXT],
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
])('when JSON is invalid and the fallback text is %s, the user reads %s', (fallbackKey, shown) => {
  for (const broken of ['hello', '{"a":', '<html>']) {
    let error: unknown;
    try {
      JSON.parse(broken);
    } catch (thrown) {
      error = thrown;
    }
    expect(errorMessageFor(error, fallbackKey), broken).toBe(translate(shown));
  }
});
