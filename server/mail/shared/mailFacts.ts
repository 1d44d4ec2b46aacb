import type { Did } from '../../../src/foundation/records';
import type { Query } from '../../store/store';
import type { MailFacts } from '../mailboxRoom';
import { listOf } from './statements';

/** Those of the pairs of a sender and a recipient, with a blank between them, of whom the recipient says so. */
export async function friendsAmong(query: Query, pairs: readonly string[]): Promise<Set<string>> {
  const rows = await query<{ pair: string }>(
    `SELECT friend || ' ' || did AS pair FROM unnest(CAST(? AS text[]), CAST(? AS text[])) AS pair (sender, recipient)
     JOIN friends ON did = recipient AND friend = sender`,
    listOf(pairs.map((pair) => pair.split(' ')[0]!)),
    listOf(pairs.map((pair) => pair.split(' ')[1]!)),
  );
  return new Set(rows.map(({ pair }) => pair));
}

/** What the rules ask for, looked up together. Until then the answer is no, and what follows from it does not count. */
export function createFacts(query: Query) {
  type Row = { letter: number; size: number; quiet: number; strange: number };
  const boxes = new Map<Did, Row[] | undefined>();
  /**
   * Outdated mail is asked for by itself, since a full mailbox is looked through again and again, and nearly always
   * there is none.
   */
  const outdated = new Map<Did, Row[] | undefined>();
  let outdatedAt = 0;
  /** All rows of one person: hundreds may have to go from a mailbox of thousands, for each of its writers. */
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

  async function fill(found: typeof boxes, dids: readonly Did[], expiredAt?: number) {
    if (!dids.length) return;
    const isWanted = expiredAt === undefined ? '' : 'AND expires_at <= ?';
    const rows = await query<Row & { recipient: Did }>(
      `SELECT recipient, n AS letter, size, quiet, strange FROM mail
       WHERE recipient = ANY (CAST(? AS text[])) ${isWanted} ORDER BY recipient, n`,
      listOf(dids),
      ...(expiredAt === undefined ? [] : [expiredAt]),
    );
    for (const did of dids) {
      found.set(did, []);
      byNumber.delete(did);
    }
    for (const row of rows) found.get(row.recipient)!.push(row);
  }

  const facts: Omit<MailFacts, 'box'> & {
    lookUp(): Promise<boolean>;
    rowOf(did: Did, letter: number): Row | undefined;
  } = {
    expired(did, at) {
      outdatedAt = at;
      return ask(outdated, did, []);
    },
    quiet: (did) => mail(did).filter(({ quiet }) => quiet),
    strange: (did) =>
      mail(did)
        .filter(({ strange }) => strange)
        .reverse(),
    isFriend: (sender, recipient) => ask(friends, `${sender} ${recipient}`, false),
    isKnown: (did) => ask(known, did, false),
    rowOf(did, letter) {
      const rows =
        byNumber.get(did) ??
        new Map([boxes, outdated].flatMap((found) => found.get(did) ?? []).map((row) => [row.letter, row]));
      byNumber.set(did, rows);
      return rows.get(letter);
    },
    async lookUp() {
      const [full, pairs, strangers] = [unanswered(boxes), unanswered(friends), unanswered(known)];
      const searched = unanswered(outdated);
      await fill(boxes, full);
      await fill(outdated, searched, outdatedAt);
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
