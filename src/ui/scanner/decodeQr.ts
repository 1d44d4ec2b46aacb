/** Reads QR codes from pictures: first by the browser's own detector, then by a library. */
import { decodeQR } from 'qr/decode.js';

type BarcodeDetector = { detect(source: CanvasImageSource): Promise<readonly { rawValue: string }[]> };

/** Some browsers have a detector that cannot read anything. After its first error, it is not used again. */
let isDetectorBroken = false;

function getBarcodeDetector(): BarcodeDetector | null {
  const { BarcodeDetector } = globalThis as { BarcodeDetector?: new (options: object) => BarcodeDetector };
  return BarcodeDetector && !isDetectorBroken ? new BarcodeDetector({ formats: ['qr_code'] }) : null;
}

async function detect(source: CanvasImageSource): Promise<string | undefined> {
  try {
    const [code] = (await getBarcodeDetector()?.detect(source)) ?? [];
    return code?.rawValue.trim();
  } catch {
    isDetectorBroken = true;
    return undefined;
  }
}

type Part = { x: number; y: number; width: number; height: number; w: number; h: number };

/** Scales a part of a picture down, so that its longer side has at most `edge` px. */
function fit(x: number, y: number, width: number, height: number, edge: number): Part {
  const scale = Math.min(1, edge / Math.max(width, height));
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
  return { x, y, width, height, w, h };
}

/** One canvas is reused for all pictures. */
let context: CanvasRenderingContext2D | null | undefined;

function decodePart(source: CanvasImageSource, { x, y, width, height, w, h }: Part, timeLimit?: number): string {
  context ??= document.createElement('canvas').getContext('2d', { willReadFrequently: true });
  if (!context) return '';
  [context.canvas.width, context.canvas.height] = [w, h];
  // Smoothed edges are harder to decode.
  context.imageSmoothingEnabled = false;
  try {
    context.drawImage(source, x, y, width, height, 0, 0, w, h);
    // The library also reads white codes on black.
    return decodeQR(context.getImageData(0, 0, w, h), { timeLimit }).trim();
  } catch {
    // The picture contains no code, or only a part of one.
    return '';
  }
}

const MAX_VIDEO_FRAME_PX = 800;

/** Null if the current video frame contains no QR code. */
export async function decodeQrFromVideo(video: HTMLVideoElement): Promise<string | null> {
  const { videoWidth: width, videoHeight: height } = video;
  if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA || !width) return null;
  return (await detect(video)) || decodePart(video, fit(0, 0, width, height, MAX_VIDEO_FRAME_PX)) || null;
}

/** Copies of a picture in several sizes, the fastest first. Most codes are found in the first copy, and small ones only in the last. */
function partsOf(width: number, height: number): Part[] {
  const [first, ...others] = [1000, 1500, 600, 4000]
    .map((edge) => fit(0, 0, width, height, edge))
    .filter(({ w }, index, all) => all.findIndex((part) => part.w === w) === index);
  const side = Math.round(Math.min(width, height) * 0.75);
  const [x, y] = [width, height].map((edge) => Math.round((edge - side) / 2)) as [number, number];
  const middle = Math.min(width, height) > 240 ? [fit(x, y, side, side, 900)] : [];
  return [first as Part, ...middle, ...others];
}

/** How long the library may work on each copy of a chosen picture. A video frame has less time, because the next frame follows. */
const QR_DECODING_TIME_LIMIT_MS = 300;

export async function decodeQrFromImage(picture: ImageBitmap | HTMLImageElement): Promise<string | null> {
  const found = await detect(picture);
  if (found) return found;
  for (const part of partsOf(picture.width, picture.height)) {
    const text = decodePart(picture, part, QR_DECODING_TIME_LIMIT_MS);
    if (text) return text;
  }
  return null;
}
