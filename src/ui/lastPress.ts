/**
 * Remembers where the user pressed last, so that a menu can open there: the button that they clicked, or the point of a long press or right
 * click.
 */
let place: DOMRect | undefined;

/** Begins to remember where the user presses. Returns a function that stops this. */
export function followLastPress(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const takePoint = ({ clientX, clientY }: MouseEvent) => {
    place = new DOMRect(clientX, clientY);
  };
  addEventListener('pointerdown', takePoint, options);
  addEventListener('contextmenu', takePoint, options);
  addEventListener(
    'click',
    ({ target }) => {
      const button = target instanceof Element && target.closest('button');
      if (button) place = button.getBoundingClientRect();
    },
    options,
  );
  return () => listening.abort();
}

export const lastPress = (): DOMRect | undefined => place;
