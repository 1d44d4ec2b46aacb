/** The log of a group in the form in which apps and gateways store it. */
import type { Did, GroupRecord } from '../../foundation/records';
import type { LoggedGroup, Mute } from './applyCommit';
import { toRecord } from './bans';
import type { Departure, PastRevocations } from './lastWord';
import { type StoredMap, toNotes, toPlain } from './notes';

/**
 * The version of the rules by which a log is read. Raise it if the same commits would lead to another group than
 * before, for example with a new kind of change. Apps and gateways then read all logs again.
 */
const LOG_RULES = 1;

export type StoredLog = {
  rules: number;
  record?: GroupRecord;
  seq: number;
  numbers: StoredMap<number>;
  went: StoredMap<Departure>;
  added: StoredMap<Did>;
  mutes: StoredMap<Mute>;
  owned: StoredMap<number>;
  lastWords: StoredMap<PastRevocations>;
};

export const toStoredLog = (log: LoggedGroup): StoredLog => ({
  ...log,
  rules: LOG_RULES,
  record: log.record && toRecord(log.record),
  numbers: toPlain(log.numbers),
  went: toPlain(log.went),
  added: toPlain(log.added),
  mutes: toPlain(log.mutes),
  owned: toPlain(log.owned),
  lastWords: toPlain(log.lastWords),
});

export const isOfOtherRules = ({ rules }: StoredLog): boolean => rules !== LOG_RULES;

export const readStoredLog = ({ rules: _, ...log }: StoredLog): LoggedGroup => ({
  ...log,
  numbers: toNotes(log.numbers),
  went: toNotes(log.went),
  added: toNotes(log.added),
  mutes: toNotes(log.mutes),
  owned: toNotes(log.owned),
  lastWords: toNotes(log.lastWords),
});
