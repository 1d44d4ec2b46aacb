/**
 * Stores which phones belong to whom, and sends push notifications to them (web push). A push says nothing about the message and its
 * sender.
 */
import { request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { isIP } from 'node:net';
import { generateRequestDetails, generateVAPIDKeys } from 'web-push';
import { readFields } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import type { Allowances } from './allowances';
import type { Chores } from './chores';
import type { Clock } from './clock';
import { fingerprint, secretFrom, sha256 } from './credentials';
import type { Disk } from './disk';
import { COLLECT_PUSHES_AFTER_DATABASE_OUTAGE_FOR_MS, createLatePushes } from './latePushes';
import type { Mailbox } from './mail/mailbox';
import { memoryLimits } from './memoryLimits';
import { isPrivateAddress } from './networks';
import { createPublicLookup } from './publicLookup';
import { createPushQueue, type Outcome } from './pushQueue';
import { createTally } from './rates';
import type { Refusals } from './refusals';
import { createRounds } from './rounds';
import type { Settings } from './settings';
import type { Sockets } from './sockets';
import type { Sources } from './sources';
import { one, type Store } from './store/store';
import { storedLimits } from './storedLimits';

/**
 * The content of a push notification. `w`: a random id, by which the phone asks the gateway for the conversation. `c`: the push is about a
 * call. `m`: whether this is an audio or a video call. `p`: how many pushes about the same call were sent before.
 */
export type PushBody = { w: string; c?: true; m?: 'audio' | 'video'; p: number };
type Subscription = { endpoint: string; did: Did; p256dh: string; auth: string };
/**
 * A push notification that is to be sent to all phones of the person `did`. `topic`: the conversation or call. `letter`: the number of the
 * envelope in this person's mailbox, undefined for a call. `sender`: who wrote the message or makes the call.
 */
type Outgoing = { did: Did; body: PushBody; topic: string; letter?: number; sender: Did; isFriend: boolean };

const DAY_MS = 86_400_000;
/** Push services keep a push notification for no longer than 28 days. */
const MAX_PUSH_NOTIFICATION_LIFETIME_DAYS = 28;
/** How many characters the keys of a push subscription may have. The keys that browsers create have up to 87. */
const MAX_PUSH_SUBSCRIPTION_KEY_LENGTH = 100;
/**
 * A push service's answer is read to its end only if it announces no more bytes than this. Only the status of the answer matters. Without
 * limits, a push service that never ends its answer would keep the gateway busy.
 */
const SKIP_PUSH_SERVICE_ANSWER_BODY_ABOVE_BYTES = 16 * 1024;
const MAX_INTERIM_HTTP_RESPONSES_PER_PUSH = 10;
const COLLECT_MESSAGES_OF_CHAT_FOR_ONE_PUSH_MS = 300;
/** How long the host name of a push service may be. DNS allows no longer names. */
const MAX_PUSH_SERVICE_HOST_NAME_LENGTH = 253;

/**
 * How long push services are asked to keep a push notification about a message if the phone is off: as long as the gateway keeps the
 * message, but at most 28 days.
 */
export const pushLifetimeMs = ({ mailboxDays }: Pick<Settings, 'mailboxDays'>): number =>
  Math.min(mailboxDays, MAX_PUSH_NOTIFICATION_LIFETIME_DAYS) * DAY_MS;

type Deps = {
  store: Store;
  settings: Pick<Settings, 'mailboxDays'>;
  publicOrigin: string | undefined;
  /** Whether push services may be on this machine. Only true in tests. */
  allowLoopback: boolean;
  disk: Disk;
  sources: Pick<Sources, 'hasRoom' | 'add' | 'surroundingsOf'>;
  allowances: Pick<Allowances, 'hasRoom' | 'use'>;
  noteRefusal: Refusals;
  chores: Chores;
  clock: Clock;
  mailbox: Pick<Mailbox, 'areUnread'>;
  sockets(): Pick<Sockets, 'isOnline'>;
  report(event: string, error: unknown): void;
};

export async function createPush(deps: Deps) {
  const { store, settings, publicOrigin, allowLoopback, disk, sources, noteRefusal, clock, report } = deps;
  const { query } = store;
  // The keys by which push services recognise this gateway. They are stored, because with new keys every client would have to subscribe
  // again.
  const keys: { publicKey: string; privateKey: string } = JSON.parse(
    await secretFrom(store, 'vapid-keys', () => JSON.stringify(generateVAPIDKeys())),
  );
  const subject = publicOrigin?.startsWith('https://') ? publicOrigin : 'mailto:gateway@halvex.invalid';

  const removeEndpoint = (endpoint: string, did: Did) =>
    query('DELETE FROM subscriptions WHERE endpoint = ? AND did = ?', endpoint, did);

  const publicLookup = createPublicLookup();
  const queue = createPushQueue({ now: clock.elapsed, report });
  /**
   * Pauses between push notifications. Encrypting one takes a millisecond or two, and other clients would have to wait while hundreds are
   * sent.
   */
  const nextRound = createRounds();
  type Waiting = Outgoing & { done: (() => void)[] };
  /**
   * Push notifications that were not sent yet, in case further messages of the same conversation arrive within a moment. There is one for
   * each person and conversation.
   */
  const collected = new Map<string, Waiting>();
  let waiting: Waiting[] = [];
  let looked = Promise.resolve();

  function isAcceptable(endpoint: unknown): endpoint is string {
    if (typeof endpoint !== 'string' || endpoint.length > 2_000 || !URL.canParse(endpoint)) return false;
    const { protocol, hostname } = new URL(endpoint);
    if (hostname.length > MAX_PUSH_SERVICE_HOST_NAME_LENGTH) return false;
    if (allowLoopback) return protocol === 'https:' || protocol === 'http:';
    const host = hostname.replace(/^\[|\]$/g, '');
    return protocol === 'https:' && host !== 'localhost' && !(isIP(host) && isPrivateAddress(host));
  }

  /**
   * Sends a push notification to a push service. Returns false if the service does not accept it now, but may do so later. Rejects if the
   * service has an error or does not answer.
   */
  async function post(
    { endpoint, did, p256dh, auth }: Subscription,
    body: PushBody,
    topic: string,
    patienceMs: number,
  ): Promise<boolean> {
    const details = generateRequestDetails({ endpoint, keys: { p256dh, auth } }, JSON.stringify(body), {
      vapidDetails: { subject, ...keys },
      TTL: body.c ? 45 : pushLifetimeMs(settings) / 1_000,
      urgency: body.c ? 'high' : 'normal',
      // If a phone has not fetched a push notification yet, a newer one with the same topic replaces it. Push services can read the topic.
      // So it is a hash that is different for each recipient, and does not reveal whose message or call this is.
      topic: sha256(`${keys.privateKey} ${did} ${topic}`).digest('base64url').slice(0, 32),
    });
    const status = await new Promise<number>((resolve, reject) => {
      const ask = endpoint.startsWith('http:') ? requestHttp : requestHttps;
      const request = ask(endpoint, {
        method: details.method,
        headers: details.headers as Record<string, string>,
        // A time limit for the whole request. Without it, a push service that sends its answer byte by byte could keep the request open
        // forever.
        signal: AbortSignal.timeout(patienceMs),
        lookup: allowLoopback ? undefined : publicLookup,
      });
      let announced = 0;
      request.on('information', () => ++announced > MAX_INTERIM_HTTP_RESPONSES_PER_PUSH && request.destroy());
      request.on('response', (response) => {
        if (Number(response.headers['content-length']) <= SKIP_PUSH_SERVICE_ANSWER_BODY_ABOVE_BYTES) response.resume();
        else response.on('data', () => request.destroy());
        resolve(response.statusCode ?? 0);
      });
      request.on('error', reject);
      // If the push service tries to switch to another protocol, the request closes without an answer and without an error event. Then
      // count the push as failed.
      request.on('close', () => reject(new Error('the push service gave no answer')));
      request.end(details.body);
    });
    if (status >= 500) throw new Error(`the push service has an error of its own: ${status}`);
    if (status === 404 || status === 410)
      await removeEndpoint(endpoint, did).catch((error) =>
        report('a phone that is gone could not be forgotten', error),
      );
    else if (status >= 400) report('push refused', status);
    return status !== 429;
  }

  const phonesOf = (dids: readonly Did[]) =>
    query<Subscription>(
      'SELECT * FROM subscriptions WHERE did IN (SELECT value FROM json_each(?))',
      JSON.stringify([...new Set(dids)]),
    );
  const phoneOf = ({ endpoint }: Subscription) => fingerprint(endpoint);

  const sendTo = (subscription: Subscription, { did, body, topic, sender, isFriend }: Outgoing) =>
    new Promise<Outcome>((end) => {
      const source = sources.surroundingsOf(sender);
      queue.add({
        did,
        source,
        host: new URL(subscription.endpoint).host,
        rank: body.c ? 'call' : isFriend ? 'friend' : 'other',
        run: (patienceMs) => nextRound(source).then(() => post(subscription, body, topic, patienceMs)),
        end,
      });
    });

  const late = createLatePushes({
    ...deps,
    lifetimeMs: () => pushLifetimeMs(settings),
    roomAt: queue.roomAt,
    async post({ did, sender, phone, thread, wake, isFriend }) {
      const subscription = (await phonesOf([did])).find((one) => phoneOf(one) === phone);
      return subscription && sendTo(subscription, { did, body: { w: wake, p: 0 }, topic: thread, sender, isFriend });
    },
  });

  // Looks for delayed push notifications that were stored before the gateway was restarted.
  await late.look();

  /** How many phones are being woken at the moment, counted for the network of the person whose message wakes them. */
  const phonesBeingWoken = createTally();
  async function wakeInTurn(subscription: Subscription, push: Outgoing): Promise<boolean> {
    const source = sources.surroundingsOf(push.sender);
    const full = phonesBeingWoken.over(source, 1, ({ times }) => memoryLimits.phones.most * times);
    if (full && push.letter !== undefined) {
      noteRefusal(full.name, 'wakes so many phones that some hear nothing', 'HALVEX_FRAMES_PER_SECOND');
      return false;
    }
    phonesBeingWoken.add(source, 1);
    try {
      return await wakePhone(subscription, push, source);
    } finally {
      phonesBeingWoken.add(source, -1);
    }
  }

  /**
   * Sends a push notification, and returns true if the push service has accepted it. If it has not, a push about a message is stored and
   * sent later, unless a limit is reached. A push about a call is not stored, because it would be useless later.
   */
  async function wakePhone(subscription: Subscription, push: Outgoing, source: string): Promise<boolean> {
    const { did, sender, body, topic: thread, letter, isFriend } = push;
    if (letter === undefined) return (await sendTo(subscription, push)) === 'taken';
    const { host } = new URL(subscription.endpoint);
    const one = { did, sender, phone: phoneOf(subscription), host, thread, wake: body.w, letter, isFriend };
    // After an outage of the database, apps send the messages that were written meanwhile, over many connections and to several gateways.
    // Their push notifications are stored in the database for a moment, so that each conversation causes only one.
    if (
      performance.now() - (store.returnedAt?.() ?? Number.NEGATIVE_INFINITY) <
      COLLECT_PUSHES_AFTER_DATABASE_OUTAGE_FOR_MS
    ) {
      await late.add(one, 'returning');
      return false;
    }
    // Lets other clients be served before each phone is woken, because one message may wake thousands of phones, and each push that is
    // refused is written to the database.
    await nextRound(source);
    if (await late.join(one)) return false;
    const outcome = await sendTo(subscription, push);
    if (outcome === 'refused' || outcome === 'away') {
      await nextRound(source);
      await late.add(one, outcome);
    }
    return outcome === 'taken';
  }

  /** Looks up the phones of all waiting people in one query, and sends the push notifications to them. */
  async function sendAll() {
    if (!waiting.length) return;
    const all = waiting;
    waiting = [];
    const phones = new Map<Did, Subscription[]>();
    for (const one of await phonesOf(all.map(({ did }) => did)))
      phones.set(one.did, [...(phones.get(one.did) ?? []), one]);
    for (const { done, ...push } of all) {
      const theirs = phones.get(push.did) ?? [];
      let left = theirs.length;
      const end = () => {
        for (const run of done) run();
      };
      if (!left) end();
      for (const subscription of theirs)
        wakeInTurn(subscription, push).then(
          (isTaken) => {
            left--;
            if (isTaken || !left) end();
          },
          (error) => report('push failed', error),
        );
    }
  }

  function sendSoon(one: Waiting) {
    waiting.push(one);
    looked = looked.then(sendAll).catch((error) => report('push failed', error));
  }

  return {
    publicKey: keys.publicKey,

    /** Stores a phone's subscription to pushes. If several accounts have used the phone, it belongs to the last one that subscribed it. */
    async subscribe(did: Did, subscription: unknown): Promise<'subscribed' | 'unusable' | 'no room left'> {
      const endpoint = readFields(subscription)?.endpoint;
      const { p256dh, auth } = readFields(readFields(subscription)?.keys) ?? {};
      if (!isAcceptable(endpoint) || typeof p256dh !== 'string' || typeof auth !== 'string') return 'unusable';
      if (Math.max(p256dh.length, auth.length) > MAX_PUSH_SUBSCRIPTION_KEY_LENGTH) return 'unusable';
      if (Buffer.from(p256dh, 'base64url').length !== 65 || Buffer.from(auth, 'base64url').length < 16)
        return 'unusable';
      const bytes = storedLimits.subscriptions.bytes + endpoint.length;
      const isNew = !(await query('SELECT 1 FROM subscriptions WHERE endpoint = ?', endpoint)).length;
      if (isNew && !(disk.hasRoomFor('mail') && sources.hasRoom(did, bytes))) return 'no room left';
      const newest = await one(
        query<{ at: number }>('SELECT max(subscribed_at) AS at FROM subscriptions WHERE did = ?', did),
      );
      await query(
        `INSERT INTO subscriptions (endpoint, did, p256dh, auth, subscribed_at) VALUES (?, ?, ?, ?, ?)
        ON CONFLICT (endpoint) DO UPDATE
        SET did = excluded.did, p256dh = excluded.p256dh, auth = excluded.auth, subscribed_at = excluded.subscribed_at`,
        endpoint,
        did,
        p256dh,
        auth,
        clock.laterThan(newest?.at),
      );
      await query(
        `DELETE FROM subscriptions WHERE did = ? AND endpoint NOT IN
          (SELECT endpoint FROM subscriptions WHERE did = ? ORDER BY subscribed_at DESC LIMIT ${storedLimits.subscriptions.most})`,
        did,
        did,
      );
      if (isNew) sources.add(did, bytes);
      return 'subscribed';
    },

    async unsubscribe(did: Did, endpoint: unknown) {
      if (typeof endpoint === 'string') await removeEndpoint(endpoint, did);
      else await query('DELETE FROM subscriptions WHERE did = ?', did);
    },

    /**
     * Sends a push notification to all phones of a person. `done` runs when a push service has accepted it for one of these phones. If none
     * does, `done` runs when the push was stored for later or discarded for all of them. A push about a message waits for a moment. If
     * further messages of the same conversation arrive together, as after an outage, they cause only one push.
     */
    send({ done = () => {}, ...push }: Outgoing & { done?(): void }) {
      if (push.letter === undefined) return sendSoon({ ...push, done: [done] });
      const about = `${push.did} ${push.topic}`;
      const before = collected.get(about);
      const isFriend = push.isFriend || before?.isFriend === true;
      collected.set(about, { ...push, isFriend, done: [...(before?.done ?? []), done] });
      if (before) return;
      setTimeout(() => {
        sendSoon(collected.get(about)!);
        collected.delete(about);
      }, COLLECT_MESSAGES_OF_CHAT_FOR_ONE_PUSH_MS);
    },
  };
}
export type Push = Awaited<ReturnType<typeof createPush>>;
