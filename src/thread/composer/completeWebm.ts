/**
 * Firefox records voice notes without their duration and without keyframes, and Chromium cannot play such recordings. This file adds both,
 * so that a voice note can be played in every browser, and from any position.
 */
import type { Bytes } from '../../foundation/bytes';

const [WEBM_SEGMENT, WEBM_INFO, WEBM_DURATION, WEBM_CLUSTER, WEBM_CLUSTER_TIME, WEBM_BLOCK] = [
  0x18538067, 0x1549a966, 0x4489, 0x1f43b675, 0xe7, 0xa3,
];
const WEBM_KEYFRAME_FLAG = 0x80;
const WEBM_AUDIO_BLOCK_DURATION_MS = 20;

/**
 * Adds the duration and keyframes to a WebM recording, and changes `bytes` directly to do so. Does nothing with recordings in other
 * formats.
 */
export function completeWebm(bytes: Bytes): void {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  /** The length of a number in a WebM file, in bytes. It is one more than the number of zero bits with which the first byte begins. */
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
    if (id === WEBM_CLUSTER_TIME) clusterMs = numberAt(content, size);
    if (id === WEBM_DURATION && size === 8) lengthAt = content;
    if (id === WEBM_BLOCK) {
      endMs = clusterMs + view.getInt16(content + 1) + WEBM_AUDIO_BLOCK_DURATION_MS;
      bytes[content + 3]! |= WEBM_KEYFRAME_FLAG;
    }
    // WebM elements of these types contain other elements, so the loop continues with the first element inside them.
    at = [WEBM_SEGMENT, WEBM_INFO, WEBM_CLUSTER].includes(id) ? content : content + size;
  }
  if (lengthAt && !view.getFloat64(lengthAt)) view.setFloat64(lengthAt, endMs);
}
