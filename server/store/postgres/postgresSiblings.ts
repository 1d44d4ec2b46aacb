/**
 * Lets gateways with the same PostgreSQL database talk to each other by its notifications (`LISTEN` and `NOTIFY`). PostgreSQL delivers a
 * notification when the changes of the same transaction can be read.
 */
import { randomBytes } from 'node:crypto';
import pg from 'pg';
import type { Chores } from '../../chores';
import type { Siblings } from '../../siblings';
import type { Query } from '../store';
import { COMMIT_WITHOUT_WAITING_FOR_DISK_SQL } from './postgresStore';

type News = [topic: string, text: string];
type Deps = {
  url: string;
  /** The names of the versions of the app's page that this gateway has, joined into one short text. */
  builds: string;
  query: Query;
  chores: Chores;
  now(): number;
  report(event: string, error: unknown): void;
};

const POSTGRES_CHANNEL_TO_ALL_GATEWAYS = 'halvex';
/** The longest text in one notification. PostgreSQL refuses notifications of 8,000 bytes or more. */
const MAX_POSTGRES_NOTIFICATION_LENGTH = 7_500;
const HEARTBEAT_BETWEEN_GATEWAYS_INTERVAL_MS = 2_000;
/** If a gateway has not shown for this long that it is running, the others assume that it has ended. */
const HEARTBEAT_BETWEEN_GATEWAYS_TIMEOUT_MS = 8_000;
const POSTGRES_LISTEN_CONNECTION_RETRY_INTERVAL_MS = 250;
const ANNOUNCE_SHUTDOWN_TO_GATEWAYS_TIMEOUT_MS = 2_000;
/** If the database does not answer on the connection for notifications within this time, the connection counts as broken. */
const POSTGRES_LISTEN_CONNECTION_ANSWER_TIMEOUT_MS = 5_000;
/**
 * The kinds of PostgreSQL notifications by which gateways send messages to each other. A long message is divided into several
 * notifications: all but the last one are marked as `PART`. An announcement is never divided, and the gateway that sends it gets it, too.
 */
const [PART, LAST_PART, ANNOUNCEMENT] = ['0', '1', '2'];

const NOW_IN_MS_SQL = 'CAST(extract(epoch FROM clock_timestamp()) * 1000 AS BIGINT)';
/** Encodes a value as JSON with only ASCII characters. Each character is one byte, so the text can be divided anywhere. */
const asciiJson = (value: unknown) =>
  JSON.stringify(value).replace(/[\u007f-\uffff]/g, (char) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`);

export async function joinSiblings({ url, builds, query, chores, now, report }: Deps) {
  const random = `g${randomBytes(6).toString('hex')}`;
  const own = random + builds;
  const heard = new Map<string, (text: string, from: string) => void>();
  const gaps: ((since: number) => void)[] = [];
  const ends: ((name: string) => void)[] = [];
  const unfinished = new Map<string, string>();
  let unsent = new Map<string, News[]>();
  let isTelling = false;
  let isOver = false;
  let notifications = 0;
  let client: pg.Client | undefined;

  function run(text: string, from: string) {
    let news: News[];
    try {
      news = JSON.parse(text);
    } catch {
      // The other gateway's message cannot be parsed, because its first part was missed while one of the two gateways was disconnected. The
      // error itself is not logged, because it would quote the message.
      report('a part of what another gateway said is missing', 'all is read anew');
      return reportGap();
    }
    for (const [topic, newsText] of news) {
      try {
        heard.get(topic)?.(newsText, from);
      } catch (error) {
        report('a word of another gateway failed', error);
      }
    }
  }

  function take(payload = '') {
    const [from = '', , kind] = payload.split(' ', 3);
    const piece = payload.slice(payload.indexOf(' ', payload.indexOf(' ', from.length + 1) + 1) + 1);
    if (kind === ANNOUNCEMENT) return run(piece, from);
    if (from === own) return;
    const text = (unfinished.get(from) ?? '') + piece;
    if (kind === PART) return void unfinished.set(from, text);
    unfinished.delete(from);
    run(text, from);
  }

  async function sendAll() {
    if (isTelling) return;
    isTelling = true;
    while (unsent.size && !isOver) {
      const payloads: [channel: string, payload: string][] = [];
      for (const [channel, news] of unsent) {
        const text = asciiJson(news);
        for (let at = 0; at < text.length; at += MAX_POSTGRES_NOTIFICATION_LENGTH)
          // Each notification gets a number, because PostgreSQL delivers only one of several equal notifications.
          payloads.push([
            channel,
            `${own} ${++notifications} ${at + MAX_POSTGRES_NOTIFICATION_LENGTH < text.length ? PART : LAST_PART} ${text.slice(at, at + MAX_POSTGRES_NOTIFICATION_LENGTH)}`,
          ]);
      }
      unsent = new Map();
      await query(
        // PostgreSQL commits transactions with notifications one after the other. So they must not wait for the disk, or all others would
        // have to wait, too.
        `SELECT pg_notify(CAST(value AS json) ->> 0, CAST(value AS json) ->> 1)
         FROM ${COMMIT_WITHOUT_WAITING_FOR_DISK_SQL}, json_each(?)`,
        JSON.stringify(payloads),
      ).catch((error) => report('the other gateways could not be told', error));
    }
    isTelling = false;
  }

  /** All PostgreSQL notifications that other gateways sent before this time have arrived here. */
  let heardUntil = now();
  const reportGap = () => {
    for (const look of gaps) look(heardUntil);
  };

  async function listen() {
    const next = new pg.Client({
      connectionString: url,
      keepAlive: true,
      keepAliveInitialDelayMillis: 5_000,
      connectionTimeoutMillis: POSTGRES_LISTEN_CONNECTION_ANSWER_TIMEOUT_MS,
      query_timeout: POSTGRES_LISTEN_CONNECTION_ANSWER_TIMEOUT_MS,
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
      await next.query(`LISTEN ${POSTGRES_CHANNEL_TO_ALL_GATEWAYS}; LISTEN ${own}`);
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
        return reportGap();
      } catch (error) {
        report('the other gateways cannot be heard', error);
        await new Promise((resolve) => setTimeout(resolve, POSTGRES_LISTEN_CONNECTION_RETRY_INTERVAL_MS));
      }
    }
  }

  /**
   * Sends a query on the connection that receives notifications from other gateways. If there is no answer, the connection has broken
   * without an error, and a new one is opened.
   */
  async function checkConnection() {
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
  async function sendHeartbeat() {
    const seen = await query(`UPDATE gateways SET seen_at = ${NOW_IN_MS_SQL} WHERE name = ? RETURNING name`, own);
    if (!seen.length) {
      await query(`INSERT INTO gateways VALUES (?, ${NOW_IN_MS_SQL})`, own);
      if (isKnown) {
        // The other gateways had deleted this one from the list of running gateways, because they assumed that it had ended. Messages may
        // have been missed on both sides since then. So the others and this gateway read again from the database what has changed.
        siblings.tell('gone', own);
        reportGap();
      }
      isKnown = true;
    }
    // While the database was unavailable, no gateway could show that it is running. So after an outage, each gateway has the full time
    // again before the others assume that it has ended.
    const wasAway = performance.now() - seenAt > 2 * HEARTBEAT_BETWEEN_GATEWAYS_INTERVAL_MS;
    seenAt = performance.now();
    if (wasAway) judgesFrom = seenAt + HEARTBEAT_BETWEEN_GATEWAYS_TIMEOUT_MS;
    if (seenAt < judgesFrom) return;
    const silent = await query<{ name: string }>(
      `DELETE FROM gateways WHERE seen_at < ${NOW_IN_MS_SQL} - ${HEARTBEAT_BETWEEN_GATEWAYS_TIMEOUT_MS} RETURNING name`,
    );
    for (const { name } of silent) {
      end(name);
      siblings.tell('gone', name);
    }
  }
  const end = (name: string) => {
    // Another gateway assumes that this one has ended. `sendHeartbeat` will notice and correct this.
    if (name === own) return;
    unfinished.delete(name);
    for (const run of ends) run(name);
  };

  const siblings: Siblings = {
    own,
    tell(topic, text, to = POSTGRES_CHANNEL_TO_ALL_GATEWAYS) {
      const news = unsent.get(to);
      if (news) news.push([topic, text]);
      else unsent.set(to, [[topic, text]]);
      if (!isTelling) setImmediate(sendAll);
    },
    async announce(within, topic, text) {
      const notification = `${own} ${++notifications} ${ANNOUNCEMENT} ${asciiJson([[topic, text]])}`;
      await within('SELECT pg_notify(?, ?)', POSTGRES_CHANNEL_TO_ALL_GATEWAYS, notification);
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
  await sendHeartbeat();
  chores.every(HEARTBEAT_BETWEEN_GATEWAYS_INTERVAL_MS, checkConnection);
  chores.every(
    HEARTBEAT_BETWEEN_GATEWAYS_INTERVAL_MS,
    () => void sendHeartbeat().catch((error) => report('the other gateways cannot see this one', error)),
  );

  return {
    ...siblings,
    /**
     * Tells the other gateways that this one is stopping. Otherwise they would notice it only after some seconds. If the database does not
     * answer, this gives up after two seconds.
     */
    async leave() {
      const tellOthers = async () => {
        await query('DELETE FROM gateways WHERE name = ?', own);
        siblings.tell('gone', own);
        while (unsent.size || isTelling) await new Promise((resolve) => setTimeout(resolve, 5));
      };
      await Promise.race([
        tellOthers().catch(() => {}),
        new Promise((resolve) => setTimeout(resolve, ANNOUNCE_SHUTDOWN_TO_GATEWAYS_TIMEOUT_MS).unref()),
      ]);
      isOver = true;
      await client?.end().catch(() => {});
    },
  };
}
