import type { WhiteboardStroke } from './whiteboardMessage';

/** The size of the whiteboard in its own pixels, the same on all devices. */
export const WHITEBOARD_SIZE_PX = { width: 1280, height: 720 } as const;

/** Very dark and very light strokes get an outline, because they would be invisible on a dark or light background. */
export function needsOutline(color: string): boolean {
  const parts = /^#(..)(..)(..)$/.exec(color)?.slice(1) ?? [];
  const sum = parts.reduce((all, part) => all + Number.parseInt(part, 16), 0);
  return parts.length > 0 && (sum < 120 || sum > 720);
}
const OUTLINE_COLOR_OF_BLACK_OR_WHITE_STROKES = '#8a94a3';
const OUTLINE_WIDTH_OF_BLACK_OR_WHITE_STROKES_PX = 1.5;

/** Draws one stroke on a transparent canvas. An eraser makes it transparent again. */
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
  if (tool !== 'eraser' && needsOutline(color)) {
    pen.strokeStyle = OUTLINE_COLOR_OF_BLACK_OR_WHITE_STROKES;
    pen.lineWidth = size + 2 * OUTLINE_WIDTH_OF_BLACK_OR_WHITE_STROKES_PX;
    pen.stroke();
  }
  pen.strokeStyle = color;
  pen.lineWidth = size;
  pen.stroke();
}
