/** A stranger floods a user with messages that are expensive to process. Measures how long a friend's message waits behind them. */
import { createExpensiveMessages } from '../src/messaging/testing/expensiveMessages';
import { startTestUser, type TestUser } from '../src/messaging/testing/testUser';
import { withOfflineReader } from './afterANight';

const MESSAGES_SENT_BY_STRANGER = 2_000;
const MEASURED_APP_STARTS = 4;
const MEASURED_MESSAGES_FROM_FRIEND = 10;
const PAUSE_BETWEEN_MEASURED_FRIEND_MESSAGES_MS = 200;

type Report = (name: string, value: number | number[], unit: string, target?: string) => void;

export default async function bench(report: Report): Promise<void> {
  let friend: TestUser;
  let stranger: TestUser;
  // Runs once the gateway has an address. Only the friend is returned as a contact, so the
  // stranger stays unknown to the user.
  async function meet(origin: string) {
    friend = await startTestUser({ name: 'Friend', origin });
    stranger = await startTestUser({ name: 'Stranger', origin });
    return [{ did: friend.did, name: friend.name }];
  }
  await withOfflineReader(meet, async ({ did, wake, until }) => {
    await Promise.all([friend.connect(), stranger.connect()]);
    friend.store.set('contacts', [{ did, name: 'Ada' }]);
    const say = (body: string) => friend.services.messageSender.send(did, { body });
    const expensiveMessages = await createExpensiveMessages(stranger, did);

    const mornings: number[] = [];
    const pauses: number[] = [];
    // Day 1 is the baseline, and the flood comes before the friend's text of day 2. Days 3 and 4
    // start the app again without a new flood.
    for (let day = 1; day <= MEASURED_APP_STARTS; day++) {
      // For comparison, the app's first start is measured without any messages from the stranger.
      if (day === 2) await expensiveMessages.send(MESSAGES_SENT_BY_STRANGER);
      await say(`Good morning ${day}`);
      await wake();
      // The friend's messages add up over the days, so day 3 waits for three of them. Counting
      // only this writer keeps the stranger's messages out of the result.
      const [shownMs, pauseMs] = await until(day, friend.did);
      mornings.push(shownMs);
      pauses.push(pauseMs);
    }
    report(
      `from the tap to a friend’s text: alone, and behind ${MESSAGES_SENT_BY_STRANGER} messages`,
      mornings,
      'ms',
      '2,000 more',
    );
    report('the longest wait for a frame meanwhile', pauses, 'ms', '< 100');

    // Not awaited yet, so that these 200 messages are sent while the friend writes.
    const areSent = expensiveMessages.send(MESSAGES_SENT_BY_STRANGER / 10);
    const waits: number[] = [];
    for (let i = 1; i <= MEASURED_MESSAGES_FROM_FRIEND; i++) {
      const startedAt = performance.now();
      await say(`Are you there? ${i}`);
      // The friend's four morning texts are already there, so the first text of this loop is
      // number 5.
      await until(MEASURED_APP_STARTS + i, friend.did);
      // Uses the clock of this process, because the time returned by `until` counts from the
      // loading of the page, not from the sending of this text.
      waits.push(performance.now() - startedAt);
      await new Promise((done) => setTimeout(done, PAUSE_BETWEEN_MEASURED_FRIEND_MESSAGES_MS));
    }
    // Wait for the rest of the flood before the browser and the gateway are stopped.
    await areSent;
    report('the slowest text of a friend while more messages come', Math.max(...waits), 'ms', '< 1,000');
  });
  friend!.close();
  stranger!.close();
}
