/**
 * Firefox writes recordings without their length, and marks no block as one to begin with. Chromium cannot play these, so both are
 * added here: the note then plays wherever it arrives, from any place in it.
 */
import type { Bytes } from '../../foundation/bytes';

const [SEGMENT, INFO, DURATION, CLUSTER, CLUSTER_TIME, BLOCK] = [
  0x18538067, 0x1549a966, 0x4489, 0x1f43b675, 0xe7, 0xa3,
];
const CAN_BEGIN = 0x80;
/** One block of sound lasts so long. */
const BLOCK_MS = 20;

/** Changes the bytes themselves. What is no such recording stays as it is. */
export function completeWebm(bytes: Bytes): void {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  /** The leading zeros of its first byte say how many there are. */
  const widthAt = (at: number) => Math.clz32(view.getUint8(at)) - 23;
  const numberAt = (at: number, width: number, first = view.getUint8(at)) =>
    bytes.subarray(at + 1, at + width).reduce((sum, byte) => sum * 256 + byte, first);

  let [lengthAt, clusterMs, endMs] = [0, 0, 0];
  for (let at = 0; at < bytes.length; ) {
    const idWidth = widthAt(at);
    const id = numberAt(at, idWidth);
    const sizeWidth = widthAt(at + idWidth);
    const size = numberAt(at + idWidth, sizeWidth, view.getUint8(at + idWidth) & (0xff >> sizeWidth));
    const content = at + idWidth + sizeWidth;
    if (id === CLUSTER_TIME) clusterMs = numberAt(content, size);
    if (id === DURATION && size === 8) lengthAt = content;
    if (id === BLOCK) {
      endMs = clusterMs + view.getInt16(content + 1) + BLOCK_MS;
      bytes[content + 3]! |= CAN_BEGIN;
    }
    // These hold the others.
    at = [SEGMENT, INFO, CLUSTER].includes(id) ? content : content + size;
  }
  if (lengthAt && !view.getFloat64(lengthAt)) view.setFloat64(lengthAt, endMs);
}
