import type { WhiteboardStroke } from './whiteboardMessage';

/** The surface on which everybody draws, whatever the size of their screen. */
export const SURFACE = { width: 1280, height: 720 } as const;

/** On a surface without a ground of its own: an eraser lets whatever lies behind it show. */
export function drawStroke(
  pen: CanvasRenderingContext2D,
  { tool, color, size, points }: Pick<WhiteboardStroke, 'tool' | 'color' | 'size' | 'points'>,
): void {
  const [first, second] = points;
  if (!first || !second) return;
  pen.globalCompositeOperation = tool === 'eraser' ? 'destination-out' : 'source-over';
  pen.strokeStyle = color;
  pen.lineWidth = size;
  pen.lineCap = pen.lineJoin = 'round';
  pen.beginPath();
  if (tool === 'rect') pen.rect(first.x, first.y, second.x - first.x, second.y - first.y);
  else if (tool === 'circle')
    pen.arc(first.x, first.y, Math.hypot(second.x - first.x, second.y - first.y), 0, 2 * Math.PI);
  else for (const { x, y } of points) pen.lineTo(x, y);
  pen.stroke();
}
