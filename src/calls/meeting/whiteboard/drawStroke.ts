import type { WhiteboardStroke } from './whiteboardMessage';

/** The surface on which everybody draws, whatever the size of their screen. */
export const SURFACE = { width: 1280, height: 720 } as const;

/** Nearly black and nearly white lines are lost on a ground like them, and nobody knows on which the others look. */
export function needsEdge(color: string): boolean {
  const parts = /^#(..)(..)(..)$/.exec(color)?.slice(1) ?? [];
  const sum = parts.reduce((all, part) => all + Number.parseInt(part, 16), 0);
  return parts.length > 0 && (sum < 120 || sum > 720);
}
const EDGE = '#8a94a3';
const EDGE_WIDTH = 1.5;

/** On a surface without a ground of its own: an eraser lets whatever lies behind it show. */
export function drawStroke(
  pen: CanvasRenderingContext2D,
  { tool, color, size, points }: Pick<WhiteboardStroke, 'tool' | 'color' | 'size' | 'points'>,
): void {
  const [first, second] = points;
  if (!first || !second) return;
  pen.globalCompositeOperation = tool === 'eraser' ? 'destination-out' : 'source-over';
  pen.lineCap = pen.lineJoin = 'round';
  pen.beginPath();
  if (tool === 'rect') pen.rect(first.x, first.y, second.x - first.x, second.y - first.y);
  else if (tool === 'circle')
    pen.arc(first.x, first.y, Math.hypot(second.x - first.x, second.y - first.y), 0, 2 * Math.PI);
  else for (const { x, y } of points) pen.lineTo(x, y);
  if (tool !== 'eraser' && needsEdge(color)) {
    pen.strokeStyle = EDGE;
    pen.lineWidth = size + 2 * EDGE_WIDTH;
    pen.stroke();
  }
  pen.strokeStyle = color;
  pen.lineWidth = size;
  pen.stroke();
}
