/**
 * Measures the start of the app after a night offline: all messages that arrived are fetched, decrypted, stored and shown, while the user
 * already uses the app.
 */
import { createInboundSelfSync } from '../src/accounts/devices/inboundSelfSync';
import { startTestUser, type TestUser } from '../src/messaging/testing/testUser';
import { encodeRichMessage } from '../src/protocol/messageEnvelope';
import { withOfflineReader } from './afterANight';

const NUMBER_OF_FRIENDS_WHO_SENT_WAITING_MESSAGES = 20;
const MESSAGES_WAITING_AT_APP_START = 1_000;

type Report = (name: string, value: number, unit: string, target?: string) => void;

/** Returns how many milliseconds it takes to check all decrypted messages of a night for signals from the user's other devices. */
function askOwnDevices(): number {
  const ask = createInboundSelfSync({ store: {}, services: {}, now: Date.now } as never);
  const texts = Array.from({ length: MESSAGES_WAITING_AT_APP_START }, (_, id) =>
    encodeRichMessage({ body: `Shall we meet at ${id}?`, id }),
  );
  const startedAt = performance.now();
  for (const text of texts) ask(text, {} as never);
  return performance.now() - startedAt;
}

export default async function bench(report: Report): Promise<void> {
  let friends: TestUser[] = [];
  async function meet(origin: string) {
    const names = Array.from({ length: NUMBER_OF_FRIENDS_WHO_SENT_WAITING_MESSAGES }, (_, i) => `Friend ${i}`);
    friends = await Promise.all(names.map((name) => startTestUser({ name, origin })));
    return friends.map(({ did, name }) => ({ did, name }));
  }
  const [shownMs, pauseMs] = await withOfflineReader(meet, async ({ did, wake, until }) => {
    for (const friend of friends) {
      await friend.connect();
      friend.store.set('contacts', [{ did, name: 'Ada' }]);
      const texts = Array.from(
        { length: MESSAGES_WAITING_AT_APP_START / NUMBER_OF_FRIENDS_WHO_SENT_WAITING_MESSAGES },
        (_, i) => `Shall we meet at ${i}?`,
      );
      await Promise.all(texts.map((body) => friend.services.messageSender.send(did, { body })));
      friend.close();
    }
    await wake();
    return until(MESSAGES_WAITING_AT_APP_START);
  });
  report(
    `from the tap to ${MESSAGES_WAITING_AT_APP_START} messages that waited, from ${NUMBER_OF_FRIENDS_WHO_SENT_WAITING_MESSAGES} friends`,
    shownMs,
    'ms',
    '< 10,000',
  );
  report('the longest wait for a frame meanwhile', pauseMs, 'ms', '< 100');
  report('asking whether another own device wrote them', (100 * askOwnDevices()) / shownMs, '% of that', '< 5');
}
