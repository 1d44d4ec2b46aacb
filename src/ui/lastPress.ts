/** Where the user pressed last, so that a menu can open there. */
type Point = { readonly x: number; readonly y: number };

let point: Point | undefined;

/** Returns the undo. */
export function followLastPress(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const take = ({ clientX: x, clientY: y }: MouseEvent) => {
    point = { x, y };
  };
  addEventListener('pointerdown', take, options);
  addEventListener('contextmenu', take, options);
  addEventListener(
    'click',
    ({ detail, target }) => {
      // Keys and screen readers click without a pointer.
      if (detail || !(target instanceof Element)) return;
      const { left, bottom } = target.getBoundingClientRect();
      point = { x: left, y: bottom };
    },
    options,
  );
  return () => listening.abort();
}

export const lastPress = (): Point | undefined => point;
