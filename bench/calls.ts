/** Measures how long a call takes to ring and to connect, between two real browsers on this machine. */
import type { Page } from 'playwright';
import { signUpPeople } from '../e2e/signUpPeople';
import { openThread } from '../e2e/steps';
import { startTestApp } from '../e2e/testApp';
import { buildAll } from '../scripts/build.mjs';
import { median } from './median';

const MEASURED_VOICE_CALLS = 5;

type Report = (name: string, value: number, unit: string, target?: string) => void;

/** Resolves with the time at which the page first receives sound from the other person. */
const firstSound = (page: Page): Promise<number> =>
  page.evaluate(
    () =>
      new Promise<number>((heard) => {
        const Native = RTCPeerConnection;
        window.RTCPeerConnection = class extends Native {
          constructor(config?: RTCConfiguration) {
            super(config);
            window.RTCPeerConnection = Native;
            const look = async () => {
              let energy = 0;
              (await this.getStats()).forEach((entry) => {
                if (entry.type === 'inbound-rtp' && entry.kind === 'audio') energy = entry.totalAudioEnergy;
              });
              if (energy > 0) heard(Date.now());
              else setTimeout(look, 20);
            };
            void look();
          }
        };
      }),
  );

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  await signUpPeople();
  const app = await startTestApp();
  try {
    const [ada, ben] = await app.twoUsers();
    await openThread(ada.page, ben.name);
    const [rings, sounds]: [number[], number[]] = [[], []];
    for (let i = 0; i < MEASURED_VOICE_CALLS; i++) {
      const heard = firstSound(ben.page);
      const accept = ben.page.getByRole('button', { name: 'Accept' });
      const pressedAt = Date.now();
      await ada.page.getByRole('button', { name: 'Voice call' }).click();
      await accept.waitFor();
      rings.push(Date.now() - pressedAt);
      // Wait until the button reacts: a call that has just appeared ignores taps for a moment.
      await accept.click({ trial: true });
      const acceptedAt = Date.now();
      await accept.click();
      sounds.push((await heard) - acceptedAt);
      await ben.page.getByRole('button', { name: 'End' }).click();
      await ada.page.getByRole('dialog').waitFor({ state: 'detached' });
    }
    report('from the press to the ring', median(rings), 'ms', '< 1500');
    report('from the answer to the first sound', median(sounds), 'ms', '< 2000');
  } finally {
    await app.stop();
  }
}
