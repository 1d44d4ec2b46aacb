/** Reads QR codes from pictures: by the platform where it can, and by our own means. */
import { decodeQR } from 'qr/decode.js';

type BarcodeDetector = { detect(source: CanvasImageSource): Promise<readonly { rawValue: string }[]> };

/** Some browsers have one that cannot read anything. It says so once, and is then left alone. */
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

/** As large as it is, or smaller, so that its longer side has `edge` px. */
function fit(x: number, y: number, width: number, height: number, edge: number): Part {
  const scale = Math.min(1, edge / Math.max(width, height));
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
  return { x, y, width, height, w, h };
}

/** One canvas serves all pictures. */
let pen: CanvasRenderingContext2D | null | undefined;

function decodePart(source: CanvasImageSource, { x, y, width, height, w, h }: Part, timeLimit?: number): string {
  pen ??= document.createElement('canvas').getContext('2d', { willReadFrequently: true });
  if (!pen) return '';
  [pen.canvas.width, pen.canvas.height] = [w, h];
  // Softened edges are harder to read.
  pen.imageSmoothingEnabled = false;
  try {
    pen.drawImage(source, x, y, width, height, 0, 0, w, h);
    // White on black, too.
    return decodeQR(pen.getImageData(0, 0, w, h), { timeLimit }).trim();
  } catch {
    // There is none, or not all of it.
    return '';
  }
}

const FRAME_PX = 800;

/** Null until there is a picture with a code in it. */
export async function decodeQrFromVideo(video: HTMLVideoElement): Promise<string | null> {
  const { videoWidth: width, videoHeight: height } = video;
  if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA || !width) return null;
  return (await detect(video)) || decodePart(video, fit(0, 0, width, height, FRAME_PX)) || null;
}

/** From quick to thorough: most codes are found in the first copy, and small ones only in the last. */
function partsOf(width: number, height: number): Part[] {
  const [first, ...others] = [1000, 1500, 600, 4000]
    .map((edge) => fit(0, 0, width, height, edge))
    .filter(({ w }, index, all) => all.findIndex((part) => part.w === w) === index);
  const side = Math.round(Math.min(width, height) * 0.75);
  const [x, y] = [width, height].map((edge) => Math.round((edge - side) / 2)) as [number, number];
  const middle = Math.min(width, height) > 240 ? [fit(x, y, side, side, 900)] : [];
  return [first as Part, ...middle, ...others];
}

/** Somebody waits for it, but one picture more may be read than in the time between two frames. */
const PICTURE_MS = 300;

export async function decodeQrFromImage(picture: ImageBitmap | HTMLImageElement): Promise<string | null> {
  const found = await detect(picture);
  if (found) return found;
  for (const part of partsOf(picture.width, picture.height)) {
    const text = decodePart(picture, part, PICTURE_MS);
    if (text) return text;
  }
  return null;
}
