/** The morning after a night offline: whatever waited is fetched, decrypted, stored and shown, while the page can be used. */
import { startTestUser } from '../src/messaging/testing/testUser';
import { afterANight } from './afterANight';

const PEOPLE = 20;
const MESSAGES = 1_000;

type Report = (name: string, value: number, unit: string, target?: string) => void;

export default async function bench(report: Report): Promise<void> {
  const [shownMs, pauseMs] = await afterANight(MESSAGES, async (origin, did) => {
    const people = await Promise.all(
      Array.from({ length: PEOPLE }, (_, i) => startTestUser({ name: `Friend ${i}`, origin })),
    );
    for (const person of people) {
      await person.connect();
      person.store.set('contacts', [{ did, name: 'Ada', avatarEmoji: '' }]);
      const texts = Array.from({ length: MESSAGES / PEOPLE }, (_, i) => `Shall we meet at ${i}?`);
      await Promise.all(texts.map((body) => person.services.messageSender.send(did, { body })));
      person.close();
    }
  });
  report(`from the tap to ${MESSAGES} messages that waited, from ${PEOPLE} people`, shownMs, 'ms', '< 10,000');
  report('the longest wait for a frame meanwhile', pauseMs, 'ms', '< 100');
}
