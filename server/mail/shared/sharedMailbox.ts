/**
 * The mailboxes of several gateways that share a PostgreSQL database. To store an envelope, a gateway locks the rows of its recipients in
 * the table `people`. Without this lock, an envelope could become readable after one with a higher number, two gateways could use the same
 * free space of a mailbox, and a recipient who logs in at that moment could miss the envelope.
 */
import type { Did } from '../../../src/foundation/records';
import type { Chores } from '../../chores';
import { inPieces } from '../../inPieces';
import type { Refusals } from '../../refusals';
import type { Siblings } from '../../siblings';
import type { Sockets } from '../../sockets';
import type { Sources } from '../../sources';
import { createAcceptedRows } from '../acceptedRows';
import { DAY_MS, keyOf, type Mailbox, sizeOf, type Wake } from '../mailbox';
import type { FilingDeps } from './carefulFiling';
import { createFiling } from './filing';
import { createPlaces } from './places';
import { createReading, MAX_MAILBOXES_CHECKED_FOR_ENVELOPES_PER_QUERY } from './reading';
import { createRemoving } from './removing';
import { createLoop, listOf } from './statements';
import { createWakes } from './wakes';

export type SharedMailboxDeps = Omit<FilingDeps, 'onNews' | 'onGone' | 'siblings' | 'sockets'> & {
  siblings: Siblings;
  chores: Chores;
  sources: Pick<Sources, 'surroundingsOf'>;
  noteRefusal: Refusals;
  sockets(): Pick<Sockets, 'isOnline' | 'dids'>;
  absent(recipient: Did, n: number, wake: Wake, woken: () => void): Promise<void>;
};

export async function createSharedMailbox(deps: SharedMailboxDeps): Promise<Mailbox> {
  const { siblings, settings, sources, sockets, clock, postgres, report } = deps;
  const { own } = siblings;
  let onNews: Parameters<Mailbox['onNews']>[0] = () => {};

  const acceptedRows = createAcceptedRows({ ...deps, query: postgres.query });
  const places = createPlaces({
    ...deps,
    own,
    onPlaced(dids) {
      for (const one of readings) one.readFor(dids);
    },
  });
  const { remove, isRemoved, giveBack } = createRemoving({
    ...deps,
    readingDone: () => Promise.all(readings.map((one) => one.done())),
  });
  const file = await createFiling({ ...deps, onNews: (recipient, n) => onNews(recipient, n), onGone: giveBack });
  const startReading = () => createReading({ ...deps, isPlaced: places.has, isRemoved });
  /**
   * Envelopes from friends are read by queries of their own. Otherwise they would have to wait while the gateway reads large pages of
   * envelopes for other recipients.
   */
  const [reading, readingOfFriends] = [startReading(), startReading()];
  const readings = [reading, readingOfFriends];
  const { claimWake, woken } = createWakes({ ...deps, own });

  siblings.hear('mail', (text) => {
    const words = text.split(' ');
    for (let i = 0; i < words.length; i += 2) onNews(words[i]!, Number(words[i + 1]));
  });
  /**
   * Call this when another gateway has stopped, because it may have stored envelopes without telling this one. Compares the number of each
   * person's last envelope, so that this gateway only reads the mailboxes of people who have missed one.
   */
  const lookForMissed = createLoop(
    () =>
      inPieces([...sockets().dids()], MAX_MAILBOXES_CHECKED_FOR_ENVELOPES_PER_QUERY, async (dids) => {
        const rows = await postgres.query<{ did: Did; last: number }>(
          'SELECT did, last FROM people WHERE did = ANY (CAST(? AS text[]))',
          listOf(dids),
        );
        for (const { did, last } of rows) onNews(did, last);
      }),
    (error) => report('some may have missed a message', error),
  );
  siblings.onGone(() => void lookForMissed());
  siblings.onGap(() => {
    places.placeAnew();
    for (const did of sockets().dids()) onNews(did, Number.POSITIVE_INFINITY, true);
  });

  return {
    createItem: (key, envelope, keepMs = settings.mailboxDays * DAY_MS, wake) => ({
      n: 0,
      key,
      acceptedAt: clock.mailTime(),
      expiresAt: clock.now() + keepMs,
      envelope,
      wake,
    }),
    async file(item, sender, recipients, quiet) {
      const network = sources.surroundingsOf(sender);
      const filed = await file({
        item,
        cameAt: item.acceptedAt,
        size: sizeOf(item),
        sender,
        source: acceptedRows.sourceOf(network),
        recipients: [...recipients],
        quiet,
      });
      acceptedRows.add(network, filed.filter(([, result]) => 'n' in result && result.n > 0).length);
      return filed;
    },
    after(did, after, take, options) {
      (options?.fromFriends ? readingOfFriends : reading).read({ did, after, take, ...options });
      if (!places.has(did)) places.move(did);
    },
    removeEnvelopes: (recipient, deliveries) =>
      remove(
        recipient,
        deliveries.map(([id, n]) => [n, keyOf(id)]),
      ),
    claimWake,
    woken,
    async areUnread(envelopes) {
      const rows = await postgres.query<{ place: number; key: string }>(
        `SELECT place, mail.key FROM unnest(CAST(? AS text[]), CAST(? AS bigint[])) WITH ORDINALITY AS asked (did, number, place)
         JOIN mail ON recipient = did AND n = number`,
        listOf(envelopes.map(([did]) => did)),
        listOf(envelopes.map(([, n]) => n)),
      );
      const unread = new Set(rows.flatMap(({ place, key }) => (isRemoved(...envelopes[place - 1]!, key) ? [] : place)));
      return envelopes.map((_, i) => unread.has(i + 1));
    },
    // The database notes which envelopes still need a push notification. `createWakes` finds them there, so this gateway need not remember
    // them.
    toWake: () => [],
    readsInPieces: true,
    // The envelopes of each person are numbered without gaps. So if `n` directly follows `sent`, no other gateway has stored an envelope in
    // between.
    isNext: (sent, n) => n === sent + 1,
    onNews(run) {
      onNews = run;
    },
    left(did) {
      places.move(did);
      for (const one of readings) one.forget(did);
    },
  };
}
