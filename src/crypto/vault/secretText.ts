/** The two forms of an account's secret as people type and scan them. */

/** Words as people copy them, with numbers, commas and line breaks between them. */
export const sanitizeMnemonic = (text: string): string =>
  text
    .replace(/[^a-z]+/gi, ' ')
    .trim()
    .toLowerCase();

/** A 64-digit seed, or one of 128 from older accounts. */
export const isPrivateKey = (text: string): boolean => /^(0x)?(quor_sec_)?([0-9a-f]{64}){1,2}$/i.test(text.trim());
