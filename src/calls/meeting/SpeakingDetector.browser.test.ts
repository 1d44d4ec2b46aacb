/*
 * Feeds the detector a tone in a real browser and changes its gain to imitate background noise,
 * speech and silence. Each step compares the whole list of reports, so a repeated report would
 * fail as well.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createSpeakingDetector } from './SpeakingDetector';

test('speaking is detected above background noise, and ends with silence or when the participant leaves', async () => {
  // Click first, because browsers play no sound before the user has clicked.
  await userEvent.click(document.body);
  const audio = new AudioContext();
  const [tone, loudness, out] = [audio.createOscillator(), audio.createGain(), audio.createMediaStreamDestination()];
  tone.connect(loudness).connect(out);
  tone.start();
  const heard: boolean[] = [];
  const detector = createSpeakingDetector((speaking) => void heard.push(speaking));
  loudness.gain.value = 0.01;
  detector.attach(out.stream);
  // Long enough for three samples, one more than speech needs to start. A sine tone at gain 0.01
  // has a level of about 0.007, below the threshold of 0.03.
  await new Promise((done) => setTimeout(done, 600));
  expect(heard).toEqual([]);
  loudness.gain.value = 0.5;
  await expect.poll(() => heard).toEqual([true]);
  loudness.gain.value = 0;
  await expect.poll(() => heard).toEqual([true, false]);
  loudness.gain.value = 0.5;
  await expect.poll(() => heard).toEqual([true, false, true]);
  detector.detach();
  // No polling here, because `detach` reports the end before it returns.
  expect(heard.at(-1)).toBe(false);
  await audio.close();
});
