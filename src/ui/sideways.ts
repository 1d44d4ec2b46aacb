const PX_SCROLLED_PER_MOUSE_WHEEL_LINE = 16;

/**
 * Lets the mouse wheel scroll a row sideways if the row is wider than its place on the screen. The attribute `data-moved` tells the styles
 * that the row has been scrolled.
 */
function scrollByWheel(row: HTMLElement | null): (() => void) | undefined {
  if (!row) return undefined;
  function roll(event: WheelEvent) {
    const { deltaX, deltaY, deltaMode, ctrlKey, shiftKey } = event;
    // Do nothing if the user is already scrolling sideways with the wheel, or is zooming the page.
    if (deltaX || ctrlKey || shiftKey) return;
    const before = row!.scrollLeft;
    row!.scrollLeft += deltaMode === WheelEvent.DOM_DELTA_PIXEL ? deltaY : deltaY * PX_SCROLLED_PER_MOUSE_WHEEL_LINE;
    // If the element cannot be scrolled any farther to the side, let the mouse wheel scroll the page.
    if (row!.scrollLeft !== before) event.preventDefault();
  }
  const tell = () => void row.toggleAttribute('data-moved', row.scrollLeft > 0);
  row.addEventListener('wheel', roll, { passive: false });
  row.addEventListener('scroll', tell);
  return () => {
    row.removeEventListener('wheel', roll);
    row.removeEventListener('scroll', tell);
  };
}

/**
 * Give these properties to every element that scrolls sideways. Everywhere else, `base.css` switches off sideways swipes, because some
 * browsers would go back a page.
 */
export const sideways = { ref: scrollByWheel, 'data-sideways': true };
