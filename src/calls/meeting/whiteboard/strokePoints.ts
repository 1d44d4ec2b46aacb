/** From the way of a pointer to the points that travel. */
import { MOST_POINTS, type WhiteboardPoint, type WhiteboardTool } from './whiteboardMessage';

/** Nobody sees less on a surface of 1280 pixels. */
const TOLERANCE = 0.1;
/** What a straight line leaves out at a time. More would take long on long ones. */
const MOST_LEFT_OUT = 50;

/** How far a point lies from the line between two others. */
function distance({ x, y }: WhiteboardPoint, from: WhiteboardPoint, to: WhiteboardPoint): number {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const along = ((x - from.x) * dx + (y - from.y) * dy) / (dx * dx + dy * dy || 1);
  const at = Math.min(1, Math.max(0, along));
  return Math.hypot(from.x + at * dx - x, from.y + at * dy - y);
}

/** Without those that change nothing. */
function thinOut(points: readonly WhiteboardPoint[]): WhiteboardPoint[] {
  const kept = points.slice(0, 1);
  let last = 0;
  for (let to = 2; to < points.length; to++) {
    const [from, next] = [points[last]!, points[to]!];
    const between = points.slice(last + 1, to);
    if (between.length < MOST_LEFT_OUT && between.every((point) => distance(point, from, next) <= TOLERANCE)) continue;
    last = to - 1;
    kept.push(points[last]!);
  }
  return points.length > 1 ? [...kept, points.at(-1)!] : kept;
}

/** What a tool keeps of the way: a shape its two ends, a line the whole of it, in several strokes where it is too long for one. */
export function strokesFrom(tool: WhiteboardTool, way: readonly WhiteboardPoint[]): WhiteboardPoint[][] {
  if (tool === 'rect' || tool === 'circle') return [way.length > 1 ? [way[0]!, way.at(-1)!] : [...way]];
  const points = thinOut(way);
  const strokes = [points.slice(0, MOST_POINTS)];
  // Each goes on where the one before ended.
  for (let from = MOST_POINTS - 1; from < points.length - 1; from += MOST_POINTS - 1)
    strokes.push(points.slice(from, from + MOST_POINTS));
  return strokes;
}
