/**
 * Recognises recovery phrases and private keys in typed text. Kept apart from `seedDerivation`, because that file loads a word list and
 * large libraries, which are only needed to create or restore an account.
 */

/** Accepts a recovery phrase with numbers, commas or line breaks between its words. */
export const sanitizeMnemonic = (text: string): string =>
  text
    .replace(/[^a-z]+/gi, ' ')
    .trim()
    .toLowerCase();

/** A private key: 64 or 128 hex digits, with or without a prefix. */
export const isPrivateKey = (text: string): boolean => /^(0x)?(quor_sec_)?([0-9a-f]{64}){1,2}$/i.test(text.trim());
