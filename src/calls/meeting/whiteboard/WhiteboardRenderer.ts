import { drawStroke, SURFACE } from './drawStroke';
import type { WhiteboardStroke } from './whiteboardMessage';

/** Behind a picture of the board, whichever theme its owner looks at. */
const BACKGROUND = '#111827';

export async function renderToPng(elements: readonly WhiteboardStroke[], now: number): Promise<File> {
  const canvas = Object.assign(document.createElement('canvas'), SURFACE);
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('Failed to obtain 2D canvas rendering context');
  for (const element of elements) drawStroke(pen, element);
  pen.globalCompositeOperation = 'destination-over';
  pen.fillStyle = BACKGROUND;
  pen.fillRect(0, 0, SURFACE.width, SURFACE.height);
  const png = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/png'));
  if (!png) throw new Error('Failed to encode the picture');
  return new File([png], `whiteboard-${now}.png`, { type: 'image/png' });
}
