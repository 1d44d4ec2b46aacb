import { readLine } from './readers';

export const MAX_NICKNAME_LENGTH = 24;

/**
 * The longest name of a person that a message can contain. It is longer than a nickname, because it may be the user's own name for that
 * person or come from an app with other limits.
 */
export const MAX_PERSON_NAME_LENGTH_IN_MESSAGES = 64;

/** Reads the nickname of a person. Undefined if the value is empty or not a text. */
export const readNickname = (value: unknown): string | undefined => readLine(value, MAX_NICKNAME_LENGTH);
