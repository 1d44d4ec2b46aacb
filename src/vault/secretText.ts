/**
 * The two forms of an account's secret as people type and scan them. What follows from a secret needs the word list and the
 * curves, which weigh more than all screens of the gate: those files load when an account is made, restored or copied.
 */

/** Words as people copy them, with numbers, commas and line breaks between them. */
export const sanitizeMnemonic = (text: string): string =>
  text
    .replace(/[^a-z]+/gi, ' ')
    .trim()
    .toLowerCase();

/** A seed of 64 or 128 digits. */
export const isPrivateKey = (text: string): boolean => /^(0x)?(quor_sec_)?([0-9a-f]{64}){1,2}$/i.test(text.trim());
