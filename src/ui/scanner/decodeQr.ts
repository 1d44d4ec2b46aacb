/** Finds and reads a QR code in a picture: first with the browser's own detector, then with a library. */
import { decodeQR } from 'qr/decode.js';

type BarcodeDetector = { detect(source: CanvasImageSource): Promise<readonly { rawValue: string }[]> };

/** In some browsers, the built-in detector for QR codes exists but always fails. So it is not used again after its first error. */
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

/** Chooses a rectangle of a picture and the size to which it is reduced. Its longer side then has at most `edge` px. */
function fit(x: number, y: number, width: number, height: number, edge: number): Part {
  const scale = Math.min(1, edge / Math.max(width, height));
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
  return { x, y, width, height, w, h };
}

/** The canvas on which pictures are reduced in size. All pictures use the same one, to save memory. */
let context: CanvasRenderingContext2D | null | undefined;

function decodePart(source: CanvasImageSource, { x, y, width, height, w, h }: Part, timeLimit?: number): string {
  context ??= document.createElement('canvas').getContext('2d', { willReadFrequently: true });
  if (!context) return '';
  [context.canvas.width, context.canvas.height] = [w, h];
  // Do not smooth the reduced picture, because a QR code with smooth edges is harder to read.
  context.imageSmoothingEnabled = false;
  try {
    context.drawImage(source, x, y, width, height, 0, 0, w, h);
    // This library can also read white QR codes on a black background.
    return decodeQR(context.getImageData(0, 0, w, h), { timeLimit }).trim();
  } catch {
    // The library throws if the picture contains no QR code, or only a part of one.
    return '';
  }
}

const MAX_SCANNED_VIDEO_FRAME_SIDE_PX = 800;

/** Reads the QR code in the current video frame. Null if there is none. */
export async function decodeQrFromVideo(video: HTMLVideoElement): Promise<string | null> {
  const { videoWidth: width, videoHeight: height } = video;
  if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA || !width) return null;
  return (await detect(video)) || decodePart(video, fit(0, 0, width, height, MAX_SCANNED_VIDEO_FRAME_SIDE_PX)) || null;
}

/**
 * The copies of a picture in which the library looks for a QR code: the whole picture in several sizes, and its middle. Most codes are
 * found in the first copy, which is small and fast to search, and small codes only in the last.
 */
function partsOf(width: number, height: number): Part[] {
  const [first, ...others] = [1000, 1500, 600, 4000]
    .map((edge) => fit(0, 0, width, height, edge))
    .filter(({ w }, index, all) => all.findIndex((part) => part.w === w) === index);
  const side = Math.round(Math.min(width, height) * 0.75);
  const [x, y] = [width, height].map((edge) => Math.round((edge - side) / 2)) as [number, number];
  const middle = Math.min(width, height) > 240 ? [fit(x, y, side, side, 900)] : [];
  return [first as Part, ...middle, ...others];
}

/** How long the library may search each copy of a picture that the user has chosen. */
const QR_DECODING_TIME_LIMIT_PER_PICTURE_COPY_MS = 300;

export async function decodeQrFromImage(picture: ImageBitmap | HTMLImageElement): Promise<string | null> {
  const found = await detect(picture);
  if (found) return found;
  for (const part of partsOf(picture.width, picture.height)) {
    const text = decodePart(picture, part, QR_DECODING_TIME_LIMIT_PER_PICTURE_COPY_MS);
    if (text) return text;
  }
  return null;
}
