import { type PointerEvent, useEffect, useRef } from 'react';
import { drawStroke, needsOutline, WHITEBOARD_SIZE_PX } from './drawStroke';
import styles from './WhiteboardCanvas.module.css';
import type { WhiteboardSync } from './WhiteboardSync';
import type { WhiteboardPoint, WhiteboardStroke, WhiteboardTool } from './whiteboardMessage';

type Props = {
  engine: WhiteboardSync;
  tool: WhiteboardTool;
  color: string;
  strokeWidth: number;
  /** The name of the whiteboard for screen readers. */
  label: string;
  /** Called if a stroke was not added because the whiteboard is full. */
  onFull(): void;
};

/** The stroke that the user is drawing, with the tool that was chosen when it began. */
type Live = {
  pointerId: number;
  stroke: Pick<WhiteboardStroke, 'tool' | 'color' | 'size'>;
  /**
   * How the stroke looks while it is drawn. It is drawn on the upper canvas, where an eraser cannot erase the finished strokes below. So
   * the eraser paints with the background color.
   */
  sketch: Pick<WhiteboardStroke, 'tool' | 'color' | 'size'>;
  points: WhiteboardPoint[];
};

/** Draws the whiteboard on two canvases: finished strokes on the lower one, and the stroke in progress on the upper one. */
export function WhiteboardCanvas({ engine, tool, color, strokeWidth, label, onFull }: Props) {
  const standing = useRef<HTMLCanvasElement>(null);
  const live = useRef<Live>(null);

  useEffect(() => {
    const pen = standing.current?.getContext('2d');
    if (!pen) return;
    let drawn: readonly WhiteboardStroke[] = [];
    function draw() {
      const elements = engine.getElements();
      // The whole whiteboard is drawn again only if strokes were removed, or inserted below others. Otherwise only the new strokes are
      // added.
      if (drawn.some((element, at) => element !== elements[at])) {
        clear(pen!);
        drawn = [];
      }
      for (const element of elements.slice(drawn.length)) drawStroke(pen!, element);
      drawn = elements;
    }
    draw();
    return engine.onChange(draw);
  }, [engine]);

  function begin(event: PointerEvent<HTMLCanvasElement>) {
    const { currentTarget: canvas, pointerId, button } = event;
    if (live.current || button !== 0) return;
    canvas.setPointerCapture(pointerId);
    const stroke = { tool, color, size: strokeWidth };
    const ground = getComputedStyle(canvas.parentElement!).backgroundColor;
    const sketch = tool === 'eraser' ? { ...stroke, tool: 'pen' as const, color: ground } : stroke;
    live.current = { pointerId, stroke, sketch, points: [pointAt(event, canvas)] };
  }

  function go({ currentTarget: canvas, pointerId, nativeEvent }: PointerEvent<HTMLCanvasElement>) {
    const pen = canvas.getContext('2d');
    if (live.current?.pointerId !== pointerId || !pen) return;
    const { sketch, points } = live.current;
    const last = points.at(-1)!;
    // Browsers combine several moves of the pointer into one event. Use each of these moves, so that quick strokes stay smooth.
    const moves = nativeEvent.getCoalescedEvents?.() ?? [];
    const further = (moves.length ? moves : [nativeEvent]).map((move) => pointAt(move, canvas));
    points.push(...further);
    const isLine = sketch.tool === 'pen';
    // A stroke with an outline is drawn again as a whole. If only its new part were drawn, the outline of that part would cover the end of
    // the former part.
    const isAddedTo = isLine && !needsOutline(sketch.color);
    if (!isAddedTo) clear(pen);
    const shape = isLine ? points : [points[0]!, points.at(-1)!];
    drawStroke(pen, { ...sketch, points: isAddedTo ? [last, ...further] : shape });
  }

  function end({ currentTarget: canvas, pointerId }: PointerEvent<HTMLCanvasElement>) {
    if (live.current?.pointerId !== pointerId) return;
    const { stroke, points } = live.current;
    live.current = null;
    clear(canvas.getContext('2d')!);
    if (!engine.addElement({ ...stroke, points })) onFull();
  }

  return (
    <div className={styles.room}>
      <div className={styles.board}>
        <canvas ref={standing} {...WHITEBOARD_SIZE_PX} role="img" aria-label={label} />
        <canvas
          {...WHITEBOARD_SIZE_PX}
          className={styles.moving}
          onPointerDown={begin}
          onPointerMove={go}
          onPointerUp={end}
          onPointerCancel={end}
        />
      </div>
    </div>
  );
}

const clear = (pen: CanvasRenderingContext2D) =>
  pen.clearRect(0, 0, WHITEBOARD_SIZE_PX.width, WHITEBOARD_SIZE_PX.height);

const rounded = (value: number, steps: number) => Math.round(value * steps) / steps;

/** The position of a pointer on the whiteboard, independent of the size at which the whiteboard is shown. */
function pointAt(pointer: { clientX: number; clientY: number; pressure: number }, canvas: Element): WhiteboardPoint {
  const { left, top, width, height } = canvas.getBoundingClientRect();
  return {
    x: rounded(((pointer.clientX - left) * WHITEBOARD_SIZE_PX.width) / width, 10),
    y: rounded(((pointer.clientY - top) * WHITEBOARD_SIZE_PX.height) / height, 10),
    pressure: rounded(pointer.pressure, 100),
  };
}
