const PX_PER_WHEEL_LINE = 16;

/**
 * Lets the mouse wheel scroll a row sideways if the row does not fit into its width. `data-moved` tells the styles whether the row has been
 * scrolled.
 */
function scrollByWheel(row: HTMLElement | null): (() => void) | undefined {
  if (!row) return undefined;
  function roll(event: WheelEvent) {
    const { deltaX, deltaY, deltaMode, ctrlKey, shiftKey } = event;
    // Leave the event alone if the user already scrolls sideways, or zooms.
    if (deltaX || ctrlKey || shiftKey) return;
    const before = row!.scrollLeft;
    row!.scrollLeft += deltaMode === WheelEvent.DOM_DELTA_PIXEL ? deltaY : deltaY * PX_PER_WHEEL_LINE;
    // At the end of the row, the wheel scrolls the page around it.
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

/** Properties for every element that scrolls sideways. Everywhere else, `base.css` disables sideways swipes. */
export const sideways = { ref: scrollByWheel, 'data-sideways': true };
