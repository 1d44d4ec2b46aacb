/**
 * Gateways with one PostgreSQL database talk to each other by its notifications. These arrive when the changes that they are about can be
 * read.
 */
import { randomBytes } from 'node:crypto';
import pg from 'pg';
import type { Chores } from '../../chores';
import type { Siblings } from '../../siblings';
import type { Query } from '../store';
import { LAZILY } from './postgresStore';

type Word = [topic: string, text: string];
type Deps = {
  url: string;
  /** Names the builds of the page that this gateway has, as a short text. */
  builds: string;
  query: Query;
  chores: Chores;
  now(): number;
  report(event: string, error: unknown): void;
};

const TO_ALL = 'halvex';
/** PostgreSQL refuses notifications of 8,000 bytes or more. */
const MOST_AT_ONCE = 7_500;
const SEEN_EVERY_MS = 2_000;
/** A gateway that has not been seen for this long has ended. */
const GONE_MS = 8_000;
const RECONNECT_MS = 250;
const FAREWELL_MS = 2_000;
/** A connection that does not answer for this long is broken. */
const ANSWER_MS = 5_000;
/**
 * The kinds of notifications: a part with more to follow, the last part, and an announcement. An announcement is never divided, and its
 * sender gets it, too.
 */
const [MORE, LAST, ANNOUNCED] = ['0', '1', '2'];

const SEEN_NOW = 'CAST(extract(epoch FROM clock_timestamp()) * 1000 AS BIGINT)';
/** JSON with only ASCII characters, so that it can be divided anywhere. */
const plain = (value: unknown) =>
  JSON.stringify(value).replace(/[\u007f-\uffff]/g, (char) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`);

export async function joinSiblings({ url, builds, query, chores, now, report }: Deps) {
  const random = `g${randomBytes(6).toString('hex')}`;
  const own = random + builds;
  const heard = new Map<string, (text: string, from: string) => void>();
  const gaps: ((since: number) => void)[] = [];
  const ends: ((name: string) => void)[] = [];
  const unfinished = new Map<string, string>();
  let unsaid = new Map<string, Word[]>();
  let isTelling = false;
  let isOver = false;
  let sayings = 0;
  let client: pg.Client | undefined;

  function run(text: string, from: string) {
    let words: Word[];
    try {
      words = JSON.parse(text);
    } catch {
      // The first part was missed, because this gateway or the sender was disconnected. The error itself is not reported, because it would
      // quote the text.
      report('a part of what another gateway said is missing', 'all is read anew');
      return lookAnew();
    }
    for (const [topic, word] of words) {
      try {
        heard.get(topic)?.(word, from);
      } catch (error) {
        report('a word of another gateway failed', error);
      }
    }
  }

  function take(payload = '') {
    const [from = '', , kind] = payload.split(' ', 3);
    const piece = payload.slice(payload.indexOf(' ', payload.indexOf(' ', from.length + 1) + 1) + 1);
    if (kind === ANNOUNCED) return run(piece, from);
    if (from === own) return;
    const text = (unfinished.get(from) ?? '') + piece;
    if (kind === MORE) return void unfinished.set(from, text);
    unfinished.delete(from);
    run(text, from);
  }

  async function say() {
    if (isTelling) return;
    isTelling = true;
    while (unsaid.size && !isOver) {
      const payloads: [channel: string, payload: string][] = [];
      for (const [channel, words] of unsaid) {
        const text = plain(words);
        for (let at = 0; at < text.length; at += MOST_AT_ONCE)
          // Each one has a number, because PostgreSQL sends identical notifications only once.
          payloads.push([
            channel,
            `${own} ${++sayings} ${at + MOST_AT_ONCE < text.length ? MORE : LAST} ${text.slice(at, at + MOST_AT_ONCE)}`,
          ]);
      }
      unsaid = new Map();
      await query(
        // Transactions with notifications wait for one another, so they must not wait for the disk as well.
        `SELECT pg_notify(CAST(value AS json) ->> 0, CAST(value AS json) ->> 1)
         FROM ${LAZILY}, json_each(?)`,
        JSON.stringify(payloads),
      ).catch((error) => report('the other gateways could not be told', error));
    }
    isTelling = false;
  }

  /** Until this time, no notification was missed. */
  let heardUntil = now();
  const lookAnew = () => {
    for (const look of gaps) look(heardUntil);
  };

  async function listen() {
    const next = new pg.Client({
      connectionString: url,
      keepAlive: true,
      keepAliveInitialDelayMillis: 5_000,
      connectionTimeoutMillis: ANSWER_MS,
      query_timeout: ANSWER_MS,
    });
    next.on('notification', ({ payload }) => take(payload));
    next.on('error', () => {});
    next.on('end', () => {
      if (isOver || client !== next) return;
      client = undefined;
      void listenAgain();
    });
    try {
      await next.connect();
      await next.query(`LISTEN ${TO_ALL}; LISTEN ${own}`);
    } catch (error) {
      next.end().catch(() => {});
      throw error;
    }
    client = next;
  }

  async function listenAgain() {
    while (!isOver) {
      try {
        await listen();
        unfinished.clear();
        return lookAnew();
      } catch (error) {
        report('the other gateways cannot be heard', error);
        await new Promise((resolve) => setTimeout(resolve, RECONNECT_MS));
      }
    }
  }

  /** Asks a question on the connection for notifications, because it can break without an error. */
  async function checkLine() {
    const [askedAt, asked] = [now(), client];
    if (!asked) return;
    try {
      await asked.query('SELECT 1');
      if (client === asked) heardUntil = askedAt;
    } catch {
      if (client !== asked || isOver) return;
      client = undefined;
      asked.removeAllListeners('notification');
      asked.end().catch(() => {});
      void listenAgain();
    }
  }

  let isKnown = false;
  let seenAt = -Infinity;
  let judgesFrom = 0;
  async function beSeen() {
    const seen = await query(`UPDATE gateways SET seen_at = ${SEEN_NOW} WHERE name = ? RETURNING name`, own);
    if (!seen.length) {
      await query(`INSERT INTO gateways VALUES (?, ${SEEN_NOW})`, own);
      if (isKnown) {
        // The other gateways assumed that this one had ended.
        siblings.tell('gone', own);
        lookAnew();
      }
      isKnown = true;
    }
    // While the database was away, no gateway could report. So all of them get the full time again.
    const wasAway = performance.now() - seenAt > 2 * SEEN_EVERY_MS;
    seenAt = performance.now();
    if (wasAway) judgesFrom = seenAt + GONE_MS;
    if (seenAt < judgesFrom) return;
    const silent = await query<{ name: string }>(
      `DELETE FROM gateways WHERE seen_at < ${SEEN_NOW} - ${GONE_MS} RETURNING name`,
    );
    for (const { name } of silent) {
      end(name);
      siblings.tell('gone', name);
    }
  }
  const end = (name: string) => {
    // If this gateway itself was removed, `beSeen` notices it.
    if (name === own) return;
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
    async announce(within, topic, text) {
      const word = `${own} ${++sayings} ${ANNOUNCED} ${plain([[topic, text]])}`;
      await within('SELECT pg_notify(?, ?)', TO_ALL, word);
    },
    hear: (topic, run) => void heard.set(topic, run),
    onGap: (run) => void gaps.push(run),
    onGone: (run) => void ends.push(run),
    async builds() {
      const running = await query<{ name: string }>('SELECT name FROM gateways');
      return running.map(({ name }) => name.slice(random.length));
    },
  };
  siblings.hear('gone', end);

  await listenAgain();
  await beSeen();
  chores.every(SEEN_EVERY_MS, checkLine);
  chores.every(
    SEEN_EVERY_MS,
    () => void beSeen().catch((error) => report('the other gateways cannot see this one', error)),
  );

  return {
    ...siblings,
    /**
     * Tells the other gateways that this one ends, so that they need not wait to find out. Gives up soon if the database does not answer.
     */
    async leave() {
      const farewell = async () => {
        await query('DELETE FROM gateways WHERE name = ?', own);
        siblings.tell('gone', own);
        while (unsaid.size || isTelling) await new Promise((resolve) => setTimeout(resolve, 5));
      };
      await Promise.race([
        farewell().catch(() => {}),
        new Promise((resolve) => setTimeout(resolve, FAREWELL_MS).unref()),
      ]);
      isOver = true;
      await client?.end().catch(() => {});
    },
  };
}
