import { type PointerEvent, useEffect, useRef } from 'react';
import { drawStroke, needsEdge, SURFACE } from './drawStroke';
import styles from './WhiteboardCanvas.module.css';
import type { WhiteboardSync } from './WhiteboardSync';
import type { WhiteboardPoint, WhiteboardStroke, WhiteboardTool } from './whiteboardMessage';

type Props = {
  engine: WhiteboardSync;
  tool: WhiteboardTool;
  color: string;
  strokeWidth: number;
  /** Screen readers say this. */
  label: string;
  /** What was drawn found no room. */
  onFull(): void;
};

/** The stroke that is being drawn, as the tools were when it began. */
type Live = {
  pointerId: number;
  stroke: Pick<WhiteboardStroke, 'tool' | 'color' | 'size'>;
  /** How it looks meanwhile: an eraser cannot reach what stands below, and covers it. */
  sketch: Pick<WhiteboardStroke, 'tool' | 'color' | 'size'>;
  points: WhiteboardPoint[];
};

/**
 * Two pictures, one above the other: what stands on the board is drawn once, and a pointer that moves draws only its own stroke.
 */
export function WhiteboardCanvas({ engine, tool, color, strokeWidth, label, onFull }: Props) {
  const standing = useRef<HTMLCanvasElement>(null);
  const live = useRef<Live>(null);

  useEffect(() => {
    const pen = standing.current?.getContext('2d');
    if (!pen) return;
    let drawn: readonly WhiteboardStroke[] = [];
    function draw() {
      const elements = engine.getElements();
      // All anew only when something has gone.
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
    // The browser gathers several moves into one event.
    const moves = nativeEvent.getCoalescedEvents?.() ?? [];
    const further = (moves.length ? moves : [nativeEvent]).map((move) => pointAt(move, canvas));
    points.push(...further);
    const isLine = sketch.tool === 'pen';
    // The edge of each part would lie on the one before.
    const isAddedTo = isLine && !needsEdge(sketch.color);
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
        <canvas ref={standing} {...SURFACE} role="img" aria-label={label} />
        <canvas
          {...SURFACE}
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

const clear = (pen: CanvasRenderingContext2D) => pen.clearRect(0, 0, SURFACE.width, SURFACE.height);

const rounded = (value: number, steps: number) => Math.round(value * steps) / steps;

/** On the surface, however large it is shown. */
function pointAt(pointer: { clientX: number; clientY: number; pressure: number }, canvas: Element): WhiteboardPoint {
  const { left, top, width, height } = canvas.getBoundingClientRect();
  return {
    x: rounded(((pointer.clientX - left) * SURFACE.width) / width, 10),
    y: rounded(((pointer.clientY - top) * SURFACE.height) / height, 10),
    pressure: rounded(pointer.pressure, 100),
  };
}
