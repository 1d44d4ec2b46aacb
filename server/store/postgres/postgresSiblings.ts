/** Gateways on one PostgreSQL hear of each other by its notifications, which come when what they are about can be read. */
import { randomBytes } from 'node:crypto';
import pg from 'pg';
import type { Chores } from '../../chores';
import type { Siblings } from '../../siblings';
import type { Query } from '../store';

type Word = [topic: string, text: string];
type Deps = { url: string; query: Query; chores: Chores; report(event: string, error: unknown): void };

const TO_ALL = 'halvex';
/** A notification takes less than 8,000 bytes. */
const MOST_AT_ONCE = 7_500;
const SEEN_EVERY_MS = 2_000;
/** Whoever has not been seen for so long has ended. */
const GONE_MS = 8_000;
const RECONNECT_MS = 250;

const now = 'CAST(extract(epoch FROM clock_timestamp()) * 1000 AS BIGINT)';
/** One byte for each character, so that they can be cut anywhere. */
const plain = (value: unknown) =>
  JSON.stringify(value).replace(/[\u007f-\uffff]/g, (char) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`);

export async function joinSiblings({ url, query, chores, report }: Deps) {
  const own = `g${randomBytes(6).toString('hex')}`;
  const heard = new Map<string, (text: string, from: string) => void>();
  const gaps: (() => void)[] = [];
  const ends: ((name: string) => void)[] = [];
  const unfinished = new Map<string, string>();
  let unsaid = new Map<string, Word[]>();
  let isTelling = false;
  let isOver = false;
  let sayings = 0;
  let client: pg.Client | undefined;

  function take(payload = '') {
    const [from = '', , isLast] = payload.split(' ', 3);
    if (from === own) return;
    const piece = payload.slice(payload.indexOf(' ', payload.indexOf(' ', from.length + 1) + 1) + 1);
    const text = (unfinished.get(from) ?? '') + piece;
    if (isLast !== '1') return void unfinished.set(from, text);
    unfinished.delete(from);
    for (const [topic, word] of JSON.parse(text) as Word[]) {
      try {
        heard.get(topic)?.(word, from);
      } catch (error) {
        report('a word of another gateway failed', error);
      }
    }
  }

  async function say() {
    if (isTelling) return;
    isTelling = true;
    while (unsaid.size && !isOver) {
      const payloads: [channel: string, payload: string][] = [];
      for (const [channel, words] of unsaid) {
        const text = plain(words);
        for (let at = 0; at < text.length; at += MOST_AT_ONCE)
          // Numbered, since the database says what is said twice only once.
          payloads.push([
            channel,
            `${own} ${++sayings} ${Number(at + MOST_AT_ONCE >= text.length)} ${text.slice(at, at + MOST_AT_ONCE)}`,
          ]);
      }
      unsaid = new Map();
      await query(
        'SELECT pg_notify(CAST(value AS json) ->> 0, CAST(value AS json) ->> 1) FROM json_each(?)',
        JSON.stringify(payloads),
      ).catch((error) => report('the other gateways could not be told', error));
    }
    isTelling = false;
  }

  async function listen() {
    const next = new pg.Client({ connectionString: url, keepAlive: true });
    next.on('notification', ({ payload }) => take(payload));
    next.on('error', () => {});
    next.on('end', () => {
      if (isOver || client !== next) return;
      client = undefined;
      void listenAgain();
    });
    await next.connect();
    await next.query(`LISTEN ${TO_ALL}; LISTEN ${own}`);
    client = next;
  }

  async function listenAgain() {
    while (!isOver) {
      try {
        await listen();
        unfinished.clear();
        for (const look of gaps) look();
        return;
      } catch {
        await new Promise((resolve) => setTimeout(resolve, RECONNECT_MS));
      }
    }
  }

  let isKnown = false;
  async function beSeen() {
    const seen = await query(`UPDATE gateways SET seen_at = ${now} WHERE name = ? RETURNING name`, own);
    if (!seen.length) {
      await query(`INSERT INTO gateways VALUES (?, ${now})`, own);
      // The others took this one for gone.
      if (isKnown) for (const look of gaps) look();
      isKnown = true;
    }
    const silent = await query<{ name: string }>(
      `DELETE FROM gateways WHERE seen_at < ${now} - ${GONE_MS} RETURNING name`,
    );
    for (const { name } of silent) {
      end(name);
      siblings.tell('gone', name);
    }
  }
  const end = (name: string) => {
    unfinished.delete(name);
    for (const run of ends) run(name);
  };

  const siblings: Siblings = {
    own,
    tell(topic, text, to = TO_ALL) {
      const words = unsaid.get(to);
      if (words) words.push([topic, text]);
      else unsaid.set(to, [[topic, text]]);
      if (!isTelling) setImmediate(say);
    },
    hear: (topic, run) => void heard.set(topic, run),
    onGap: (run) => void gaps.push(run),
    onGone: (run) => void ends.push(run),
  };
  siblings.hear('gone', end);

  await listen();
  await beSeen();
  chores.every(
    SEEN_EVERY_MS,
    () => void beSeen().catch((error) => report('the other gateways cannot see this one', error)),
  );

  return {
    ...siblings,
    /** The others need not wait to find out. */
    async leave() {
      await query('DELETE FROM gateways WHERE name = ?', own).catch(() => {});
      siblings.tell('gone', own);
      while (unsaid.size || isTelling) await new Promise((resolve) => setTimeout(resolve, 5));
      isOver = true;
      await client?.end().catch(() => {});
    },
  };
}
