import { readLine } from './readers';

export const MAX_NICKNAME_LENGTH = 24;

/**
 * The longest name that a message can give for another person. It is longer than a nickname, because it may be the user's own name for them
 * or come from an app with other limits.
 */
export const MAX_PERSON_NAME_LENGTH_IN_MESSAGES = 64;

/** Reads the nickname of a person. Undefined if nothing is left of it. */
export const readNickname = (value: unknown): string | undefined => readLine(value, MAX_NICKNAME_LENGTH);
