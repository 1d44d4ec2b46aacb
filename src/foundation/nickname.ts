import { readLine } from './readers';

/** So many letters of the name that people give themselves are typed, sent, kept and shown. */
export const MAX_NICKNAME_LENGTH = 24;

/** Undefined when nothing is left of it. */
export const readNickname = (value: unknown): string | undefined => readLine(value, MAX_NICKNAME_LENGTH);
