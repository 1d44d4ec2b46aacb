/**
 * What the commits in a group's log have led to so far, in the form in which apps and gateways store it. The commits themselves are stored
 * separately.
 */
import type { Did, GroupRecord } from '../../foundation/records';
import type { LoggedGroup, Mute } from './applyCommit';
import { toRecord } from './bans';
import { type StoredMap, toImmutableMap, toPlainObject } from './immutableMap';
import type { Departure, PastRevocations } from './revocations';

/**
 * The version of the rules by which a group's log is read. Raise it if the same commits would lead to another group than before, for
 * example with a new kind of change. Apps and gateways then read all logs again.
 */
const GROUP_LOG_RULES_VERSION = 1;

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
  rules: GROUP_LOG_RULES_VERSION,
  record: log.record && toRecord(log.record),
  numbers: toPlainObject(log.numbers),
  went: toPlainObject(log.went),
  added: toPlainObject(log.added),
  mutes: toPlainObject(log.mutes),
  owned: toPlainObject(log.owned),
  lastWords: toPlainObject(log.lastWords),
});

export const hasOtherLogRules = ({ rules }: StoredLog): boolean => rules !== GROUP_LOG_RULES_VERSION;

export const readStoredLog = ({ rules: _, ...log }: StoredLog): LoggedGroup => ({
  ...log,
  numbers: toImmutableMap(log.numbers),
  went: toImmutableMap(log.went),
  added: toImmutableMap(log.added),
  mutes: toImmutableMap(log.mutes),
  owned: toImmutableMap(log.owned),
  lastWords: toImmutableMap(log.lastWords),
});
