/** Turns the path of a pointer on the whiteboard into the points of strokes. */
import { SPLIT_WHITEBOARD_STROKES_AFTER_POINTS, type WhiteboardPoint, type WhiteboardTool } from './whiteboardMessage';

/** Points of a line may be removed if the line moves by less than this. That is invisible on a board of 1280 pixels. */
const MAX_WHITEBOARD_STROKE_SIMPLIFICATION_ERROR_PX = 0.1;
/** How many points in a row may be removed from a line. Without this limit, simplifying a long straight line would be slow. */
const MAX_ADJACENT_POINTS_REMOVED_FROM_STROKE = 50;

/** The distance of a point from the line between two others. */
function distance({ x, y }: WhiteboardPoint, from: WhiteboardPoint, to: WhiteboardPoint): number {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const along = ((x - from.x) * dx + (y - from.y) * dy) / (dx * dx + dy * dy || 1);
  const at = Math.min(1, Math.max(0, along));
  return Math.hypot(from.x + at * dx - x, from.y + at * dy - y);
}

/** Removes points of a line that do not change its shape. */
function simplify(points: readonly WhiteboardPoint[]): WhiteboardPoint[] {
  const kept = points.slice(0, 1);
  let last = 0;
  for (let to = 2; to < points.length; to++) {
    const [from, next] = [points[last]!, points[to]!];
    const between = points.slice(last + 1, to);
    if (
      between.length < MAX_ADJACENT_POINTS_REMOVED_FROM_STROKE &&
      between.every((point) => distance(point, from, next) <= MAX_WHITEBOARD_STROKE_SIMPLIFICATION_ERROR_PX)
    )
      continue;
    last = to - 1;
    kept.push(points[last]!);
  }
  return points.length > 1 ? [...kept, points.at(-1)!] : kept;
}

/**
 * Turns the path of a pointer on the whiteboard into strokes. A rectangle or circle only needs two points. A line keeps its path, and is
 * split into several strokes if it is too long.
 */
export function splitIntoStrokes(tool: WhiteboardTool, way: readonly WhiteboardPoint[]): WhiteboardPoint[][] {
  if (tool === 'rect' || tool === 'circle') return [way.length > 1 ? [way[0]!, way.at(-1)!] : [...way]];
  const points = simplify(way);
  const strokes = [points.slice(0, SPLIT_WHITEBOARD_STROKES_AFTER_POINTS)];
  // If a line is split into several strokes, each begins with the last point of the one before.
  for (
    let from = SPLIT_WHITEBOARD_STROKES_AFTER_POINTS - 1;
    from < points.length - 1;
    from += SPLIT_WHITEBOARD_STROKES_AFTER_POINTS - 1
  )
    strokes.push(points.slice(from, from + SPLIT_WHITEBOARD_STROKES_AFTER_POINTS));
  return strokes;
}
