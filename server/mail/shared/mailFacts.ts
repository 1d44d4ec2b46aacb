import type { Did } from '../../../src/foundation/records';
import type { Query, Value } from '../../store/store';
import {
  MAX_ENVELOPES_PER_KIND_REMOVED_FROM_FULL_MAILBOX,
  type MailFacts,
  SILENT_ENVELOPE_IS_FILE_PIECE_ABOVE_BYTES,
} from '../mailboxRoom';
import { listOf } from './statements';

/** Reads the envelopes that may be removed from full mailboxes, in the order in which they are removed. */
const FIND_REMOVABLE_ENVELOPES_IN_FULL_MAILBOXES_SQL = `
  SELECT recipient, letter, size, quiet, strange FROM (
    SELECT recipient, n AS letter, size, quiet, strange, row_number() OVER (
      PARTITION BY recipient, quiet ORDER BY quiet = 1 AND size > ${SILENT_ENVELOPE_IS_FILE_PIECE_ABOVE_BYTES} DESC, CASE quiet WHEN 1 THEN n ELSE -n END
    ) AS place
    FROM mail WHERE recipient = ANY (CAST(? AS text[])) AND (quiet = 1 OR strange = 1)
  ) AS ordered WHERE place <= ${MAX_ENVELOPES_PER_KIND_REMOVED_FROM_FULL_MAILBOX} ORDER BY recipient, place`;
const FIND_EXPIRED_ENVELOPES_SQL = `
  SELECT recipient, n AS letter, size, quiet, strange FROM mail
  WHERE recipient = ANY (CAST(? AS text[])) AND expires_at <= ? ORDER BY recipient, n`;

/**
 * Finds out which senders are friends of their recipients. Each pair is the sender's DID, a space, and the recipient's DID. Returns the
 * pairs in which the recipient has the sender as a friend.
 */
export async function friendsAmong(query: Query, pairs: readonly string[]): Promise<Set<string>> {
  const rows = await query<{ pair: string }>(
    `SELECT friend || ' ' || did AS pair FROM unnest(CAST(? AS text[]), CAST(? AS text[])) AS pair (sender, recipient)
     JOIN friends ON did = recipient AND friend = sender`,
    listOf(pairs.map((pair) => pair.split(' ')[0]!)),
    listOf(pairs.map((pair) => pair.split(' ')[1]!)),
  );
  return new Set(rows.map(({ pair }) => pair));
}

/**
 * Answers the questions that the rules for full mailboxes ask, such as whether a sender is a friend. If an answer has not been read from
 * the database yet, it is "no" or an empty list at first, and `lookUp` reads all missing answers with a few queries. Then the rules have to
 * be applied again.
 */
export function createFacts(query: Query) {
  type Row = { letter: number; size: number; quiet: number; strange: number };
  const boxes = new Map<Did, Row[] | undefined>();
  /**
   * The expired envelopes that were found in each person's mailbox. A query of their own finds them, because a full mailbox is searched for
   * them again and again.
   */
  const expired = new Map<Did, Row[] | undefined>();
  let expiredAt = 0;
  /**
   * The envelopes in `boxes` and `expired` by their number. Without this index, the whole mailbox would be searched for each envelope that
   * is removed.
   */
  const byNumber = new Map<Did, Map<number, Row>>();
  const friends = new Map<string, boolean | undefined>();
  const known = new Map<Did, boolean | undefined>();
  const ask = <K, V>(answers: Map<K, V | undefined>, key: K, otherwise: V): V => {
    const answer = answers.get(key);
    if (answer === undefined) answers.set(key, undefined);
    return answer ?? otherwise;
  };
  const unanswered = <K, V>(answers: Map<K, V | undefined>) =>
    [...answers].flatMap(([key, answer]) => (answer === undefined ? [key] : []));
  const mail = (did: Did) => ask(boxes, did, []);

  async function fill(found: typeof boxes, dids: readonly Did[], sql: string, ...values: Value[]) {
    if (!dids.length) return;
    const rows = await query<Row & { recipient: Did }>(sql, listOf(dids), ...values);
    for (const did of dids) {
      found.set(did, []);
      byNumber.delete(did);
    }
    for (const row of rows) found.get(row.recipient)!.push(row);
  }

  const facts: Omit<MailFacts, 'box'> & {
    lookUp(): Promise<boolean>;
    rowOf(did: Did, number: number): Row | undefined;
  } = {
    expired(did, at) {
      expiredAt = at;
      return ask(expired, did, []);
    },
    quiet: (did) => mail(did).filter(({ quiet }) => quiet),
    strange: (did) => mail(did).filter(({ strange }) => strange),
    isFriend: (sender, recipient) => ask(friends, `${sender} ${recipient}`, false),
    isKnown: (did) => ask(known, did, false),
    rowOf(did, number) {
      const rows =
        byNumber.get(did) ??
        new Map([boxes, expired].flatMap((found) => found.get(did) ?? []).map((row) => [row.letter, row]));
      byNumber.set(did, rows);
      return rows.get(number);
    },
    async lookUp() {
      const [full, pairs, strangers] = [unanswered(boxes), unanswered(friends), unanswered(known)];
      const searched = unanswered(expired);
      await fill(boxes, full, FIND_REMOVABLE_ENVELOPES_IN_FULL_MAILBOXES_SQL);
      await fill(expired, searched, FIND_EXPIRED_ENVELOPES_SQL, expiredAt);
      if (pairs.length) {
        const found = await friendsAmong(query, pairs);
        for (const pair of pairs) friends.set(pair, found.has(pair));
      }
      if (strangers.length) {
        const rows = await query<{ did: Did }>(
          'SELECT did FROM bundles WHERE did = ANY (CAST(? AS text[]))',
          listOf(strangers),
        );
        for (const did of strangers) known.set(did, false);
        for (const { did } of rows) known.set(did, true);
      }
      return full.length + searched.length + pairs.length + strangers.length > 0;
    },
  };
  return facts;
}
