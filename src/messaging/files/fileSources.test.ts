/*
 * Checks that a failed read withdraws an offer only while the source being read is still the
 * offered one. The test holds the read open, may replace the source meanwhile, and then lets the
 * read fail.
 */
import { expect, test, vi } from 'vitest';
import { keepQuiet } from '../../gateway/testing/quiet';
import type { FileManifest } from '../../protocol/fileOffer';
import { BEA, T } from '../testing/fixtures';
import { createFileSources } from './fileSources';

keepQuiet();
const sourceOf = (createdAt: number, arrayBuffer: () => Promise<ArrayBuffer>) => ({
  manifest: { fileId: 'film', chunkSize: 4_096, totalChunks: 1, createdAt } as FileManifest,
  file: { slice: () => ({ arrayBuffer }) } as unknown as Blob,
});

test('an offered file that cannot be read any more is withdrawn, unless the user has chosen it again', async () => {
  // Shared by both passes, so its calls add up: 0 after the first, 1 after the second.
  const lost = vi.fn();
  const sender = { send: async () => true, sendChunk: vi.fn() };
  const sources = createFileSources({ sender, now: () => T, lost, fetched: () => {} });
  for (const [isChosenAgain, times] of [
    [true, 0],
    [false, 1],
  ] as const) {
    let fail = (_reason: Error) => {};
    const reading = new Promise<ArrayBuffer>((_, reject) => {
      fail = reject;
    });
    sources.add(sourceOf(T, () => reading));
    sources.serve(BEA, 'film', [0]);
    if (isChosenAgain) sources.add(sourceOf(T + 1, async () => new ArrayBuffer(1)));
    fail(new DOMException('moved', 'NotReadableError'));
    // Lets the rejection pass through the pending promises before the calls are counted.
    await new Promise((resolve) => setTimeout(resolve));
    expect(lost).toHaveBeenCalledTimes(times);
  }
});
