/*
 * Redraws the given strokes in order on a new canvas and encodes the result as a PNG file,
 * rejecting if the canvas has no 2D context or the encoding fails.
 */
import { drawStroke, WHITEBOARD_SIZE_PX } from './drawStroke';
import type { WhiteboardStroke } from './whiteboardMessage';

/** The background of an exported drawing, independent of the app's theme. */
const WHITEBOARD_EXPORT_BACKGROUND_COLOR = '#111827';

export async function renderToPng(elements: readonly WhiteboardStroke[], now: number): Promise<File> {
  const canvas = Object.assign(document.createElement('canvas'), WHITEBOARD_SIZE_PX);
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('Failed to obtain 2D canvas rendering context');
  for (const element of elements) drawStroke(pen, element);
  // The background is painted last, behind the strokes. If it came first, eraser strokes would cut
  // transparent holes into it.
  pen.globalCompositeOperation = 'destination-over';
  pen.fillStyle = WHITEBOARD_EXPORT_BACKGROUND_COLOR;
  pen.fillRect(0, 0, WHITEBOARD_SIZE_PX.width, WHITEBOARD_SIZE_PX.height);
  const png = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/png'));
  if (!png) throw new Error('Failed to encode the picture');
  return new File([png], `whiteboard-${now}.png`, { type: 'image/png' });
}
