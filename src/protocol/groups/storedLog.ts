/** A log as apps and gateways store it. */
import type { Did, GroupRecord } from '../../foundation/records';
import type { LoggedGroup, Mute } from './applyCommit';
import { toRecord } from './bans';
import type { Gone, Said } from './lastWord';
import { type Plain, toNotes, toPlain } from './notes';

/**
 * By which rules a log is read. Raise it whenever the same commits would make another group than before, as with a new kind of change: what
 * other rules have made of a log is stored no longer, and the log is read again.
 */
const LOG_RULES = 1;

export type StoredLog = {
  rules: number;
  record?: GroupRecord;
  seq: number;
  numbers: Plain<number>;
  went: Plain<Gone>;
  added: Plain<Did>;
  mutes: Plain<Mute>;
  owned: Plain<number>;
  lastWords: Plain<Said>;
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
