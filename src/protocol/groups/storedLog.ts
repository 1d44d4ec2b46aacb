/** A log as apps and gateways store it, former versions included. */
import type { Did, GroupRecord } from '../../foundation/records';
import type { LoggedGroup, Mute } from './applyCommit';
import { toRecord } from './bans';
import type { Gone, Said } from './lastWord';
import { type Plain, toNotes, toPlain } from './notes';

export type StoredLog = {
  record?: GroupRecord;
  seq: number;
  numbers: Plain<number>;
  went: Plain<Gone>;
  /** What follows came later. */
  added?: Plain<Did>;
  mutes?: Plain<Mute>;
  owned?: Plain<number>;
  lastWords?: Plain<Said>;
};

export const toStoredLog = ({
  record,
  numbers,
  went,
  added,
  mutes,
  owned,
  lastWords,
  ...log
}: LoggedGroup): StoredLog => ({
  ...log,
  record: record && toRecord(record),
  numbers: toPlain(numbers),
  went: toPlain(went),
  added: toPlain(added),
  mutes: mutes && toPlain(mutes),
  owned: toPlain(owned),
  lastWords: toPlain(lastWords),
});

export const readStoredLog = ({ numbers, went, added, mutes, owned, lastWords, ...log }: StoredLog): LoggedGroup => ({
  ...log,
  numbers: toNotes(numbers),
  went: toNotes(went),
  added: toNotes(added),
  mutes: mutes && toNotes(mutes),
  owned: toNotes(owned),
  lastWords: toNotes(lastWords),
});
