import { readFields, readTime } from '../../foundation/readers';
import type { Refusal } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { untilLabel } from './timeLabels';

/**
 * The reasons that another device of the user may give for not sending a scheduled message. Their texts are loaded as soon as an account is
 * open.
 */
const REFUSAL_REASONS: readonly TextKey[] = [
  'sendErr.accountMoved',
  'sendErr.groupDissolved',
  'sendErr.notInGroup',
  'sendErr.notLetIn',
  'sendErr.linkOver',
  'sendErr.groupFull',
  'sendErr.groupLong',
  'sendErr.groupOutdated',
  'group.muteAllActiveToast',
  'groupErr.mutedPermanent',
  'groupErr.mutedUntil',
];

export function readRefusal(value: unknown): Refusal | undefined {
  const fields = readFields(value);
  if (!fields) return undefined;
  // The other device may run a newer build, which knows more reasons for not sending a scheduled message. Replace an unknown reason by a
  // general one, because without any reason this app would send the message.
  const why = REFUSAL_REASONS.find((reason) => reason === fields.why) ?? 'sendErr.accountMoved';
  return { why, until: readTime(fields.until) };
}

export const refusalText = ({ why, until }: Refusal, now: number): string =>
  translate(why, { time: until && untilLabel(until, now) });
