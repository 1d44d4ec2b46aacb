import type { Did } from '../../../src/foundation/records';
import type { Query } from '../../store/store';
import type { MailFacts } from '../mailboxRoom';
import { listOf } from './statements';

/** What the rules ask for, looked up together. Until then the answer is no, and what follows from it does not count. */
export function createFacts(query: Query) {
  type Row = { letter: number; size: number; quiet: number; strange: number };
  const boxes = new Map<Did, Row[] | undefined>();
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
  const isExpired = new Map<Row, number>();

  const facts: Omit<MailFacts, 'box'> & {
    lookUp(): Promise<boolean>;
    rowOf(did: Did, letter: number): Row | undefined;
  } = {
    expired: (did, at) => mail(did).filter((row) => isExpired.get(row)! <= at),
    quiet: (did) => mail(did).filter(({ quiet }) => quiet),
    strange: (did) =>
      mail(did)
        .filter(({ strange }) => strange)
        .reverse(),
    isFriend: (sender, recipient) => ask(friends, `${sender} ${recipient}`, false),
    isKnown: (did) => ask(known, did, false),
    rowOf: (did, letter) => boxes.get(did)?.find((row) => row.letter === letter),
    async lookUp() {
      const [full, pairs, strangers] = [unanswered(boxes), unanswered(friends), unanswered(known)];
      if (full.length) {
        const rows = await query<Row & { recipient: Did; expires_at: number }>(
          `SELECT recipient, n AS letter, size, quiet, strange, expires_at FROM mail
           WHERE recipient = ANY (CAST(? AS text[])) ORDER BY recipient, n`,
          listOf(full),
        );
        for (const did of full) boxes.set(did, []);
        for (const row of rows) {
          boxes.get(row.recipient)!.push(row);
          isExpired.set(row, row.expires_at);
        }
      }
      if (pairs.length) {
        const rows = await query<{ pair: string }>(
          `SELECT friend || ' ' || did AS pair FROM unnest(CAST(? AS text[]), CAST(? AS text[])) AS pair (sender, recipient)
           JOIN friends ON did = recipient AND friend = sender`,
          listOf(pairs.map((pair) => pair.split(' ')[0]!)),
          listOf(pairs.map((pair) => pair.split(' ')[1]!)),
        );
        for (const pair of pairs) friends.set(pair, false);
        for (const { pair } of rows) friends.set(pair, true);
      }
      if (strangers.length) {
        const rows = await query<{ did: Did }>(
          'SELECT did FROM bundles WHERE did = ANY (CAST(? AS text[]))',
          listOf(strangers),
        );
        for (const did of strangers) known.set(did, false);
        for (const { did } of rows) known.set(did, true);
      }
      return full.length + pairs.length + strangers.length > 0;
    },
  };
  return facts;
}
