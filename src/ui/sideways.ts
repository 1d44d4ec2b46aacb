const LINE_PX = 16;

/** A mouse has one wheel: it also moves a row that is wider than its place. The styles hear whether it has moved. */
function follow(row: HTMLElement | null): (() => void) | undefined {
  if (!row) return undefined;
  function roll(event: WheelEvent) {
    const { deltaX, deltaY, deltaMode, ctrlKey, shiftKey } = event;
    // Whoever can roll sideways does so themselves, and some zoom.
    if (deltaX || ctrlKey || shiftKey) return;
    const before = row!.scrollLeft;
    row!.scrollLeft += deltaMode === WheelEvent.DOM_DELTA_PIXEL ? deltaY : deltaY * LINE_PX;
    // At its end, what lies around it moves on.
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

/** The properties of whatever scrolls sideways. Elsewhere a finger moves nothing that way, as `base.css` says. */
export const sideways = { ref: follow, 'data-sideways': true };
