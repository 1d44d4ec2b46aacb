import { readLine } from './readers';

/** So many letters of the name that people give themselves are typed, sent, kept and shown. */
export const MAX_NICKNAME_LENGTH = 24;

/** The most that a message tells of anybody else's name. It may be a remark, or come from an app that allows longer ones. */
export const MAX_TOLD_NAME_LENGTH = 64;

/** Undefined when nothing is left of it. */
export const readNickname = (value: unknown): string | undefined => readLine(value, MAX_NICKNAME_LENGTH);
