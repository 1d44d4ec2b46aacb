/** The longest time between the two halves of a double click. */
const MAX_DOUBLE_CLICK_MS = 500;
/** How far apart the two halves of a double click can be. */
const MAX_DOUBLE_CLICK_DISTANCE_PX = 32;
/**
 * How far from a press other controls are looked for, in px to each side. The steps between these distances are smaller than any control.
 */
const NEARBY_CONTROL_OFFSETS_PX = [-MAX_DOUBLE_CLICK_DISTANCE_PX, -16, 0, 16, MAX_DOUBLE_CLICK_DISTANCE_PX];

/**
 * Elements that react to a press. If a press hits none of them, it belongs to the element that it hits, such as the background of a dialog.
 */
const CONTROL_SELECTOR = 'a, button, input, textarea, select, summary, label, [tabindex]';

type Place = { readonly name: string; readonly box: DOMRect };
type Press = {
  readonly control: Element;
  readonly event: PointerEvent;
  /** The controls near the press, as they were before the press had any effect. */
  readonly around: ReadonlyMap<Element, Place>;
  click?: Event;
};

const controlOf = (element: Element) => element.closest(CONTROL_SELECTOR) ?? element;

/**
 * Identifies what a button does. If its name changes, or it has opened something, it counts as another button. A title takes precedence,
 * because a label may contain a number that changes. Other elements always stay the same, even if their text changes.
 */
function nameOf(control: Element): string {
  if (!control.matches('a, button')) return '';
  const name = control.getAttribute('title') ?? control.getAttribute('aria-label') ?? control.textContent;
  return `${control.getAttribute('aria-expanded')} ${name}`;
}

function lookAround({ clientX, clientY }: PointerEvent): Press['around'] {
  const around = new Map<Element, Place>();
  for (const x of NEARBY_CONTROL_OFFSETS_PX)
    for (const y of NEARBY_CONTROL_OFFSETS_PX) {
      const hit = document.elementFromPoint(clientX + x, clientY + y);
      const control = hit && controlOf(hit);
      if (control && !around.has(control))
        around.set(control, { name: nameOf(control), box: control.getBoundingClientRect() });
    }
  return around;
}

const contains = ({ left, right, top, bottom }: DOMRect, { clientX: x, clientY: y }: MouseEvent) =>
  x >= left && x <= right && y >= top && y <= bottom;

type Point = Pick<MouseEvent, 'clientX' | 'clientY'>;
const distance = (a: Point, b: Point) => Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY);

/** The event by which a press took effect. If the click was prevented, it was the end of a long press, which had already taken effect. */
const effectiveEvent = ({ click, event }: Press) => (click && !click.defaultPrevented ? click : event);

const isSoon = (next: Event, former: Event) => next.timeStamp - former.timeStamp < MAX_DOUBLE_CLICK_MS;

/**
 * Whether the second press of a double click counts. It does if it is too far from the first one, or if the control under it was already
 * there, and did the same, when the double click began.
 */
function isMeant({ control, around, event: first }: Press, second: MouseEvent, reached: Element): boolean {
  if (distance(first, second) > MAX_DOUBLE_CLICK_DISTANCE_PX) return true;
  const before = around.get(reached);
  return before?.name === nameOf(reached) && (reached === control || contains(before.box, second));
}

const PRESS_EVENTS = ['pointerup', 'mousedown', 'mouseup', 'touchstart', 'touchend', 'click', 'dblclick'] as const;
const KEYS_THAT_PRESS_BUTTONS = /^(Enter| |Escape)$/;

/**
 * Ignores the second half of a double click if it would hit something else than the first half: a control that has just appeared there, or
 * a button that does something else by now. All other presses count at once. A key that is held down presses a button only once.
 */
export function followPresses(): () => void {
  /** Recent presses that were not ignored. */
  let recent: Press[] = [];
  /** The last press, if it is ignored. `ignoredEvents` has the types of those of its events that have yet to arrive. */
  let ignored: PointerEvent | undefined;
  const ignoredEvents = new Set<string>();
  /** How often the mouse has moved since it was last pressed. */
  let moves = 0;
  let lastPlace = { clientX: 0, clientY: 0 };
  let hasJumped = false;
  let control: Element | undefined;
  let heldKey: KeyboardEvent | undefined;

  const take = (event: PointerEvent, control: Element) =>
    void recent.push({ control, event, around: lookAround(event) });

  /** After a key or another mouse button was pressed, the next click is not the second half of a double click. */
  function endDoubleClick() {
    recent = [];
    ignoredEvents.clear();
  }

  function begin(event: PointerEvent) {
    // Presses by scripts or by a second finger are not part of a double click.
    if (!event.isTrusted || !event.isPrimary) return;
    if (event.button !== 0) return endDoubleClick();
    ignoredEvents.clear();
    ignored = undefined;
    hasJumped = event.pointerType === 'mouse' && (moves === 1 || (!moves && distance(event, lastPlace) > 0));
    moves = 0;
    lastPlace = event;
    const before = control;
    const reached = controlOf(event.target as Element);
    control = reached;
    // Clicks on two different controls are never a double click, even if the system allows long pauses between its halves.
    if (reached !== before) ignoredEvents.add('dblclick');
    recent = recent.filter((press) => isSoon(event, effectiveEvent(press)));
    if (recent.every((press) => isMeant(press, event, reached))) return take(event, reached);
    ignored = event;
    for (const type of PRESS_EVENTS) ignoredEvents.add(type);
    event.stopImmediatePropagation();
  }

  function beginMouse(event: MouseEvent) {
    const last = recent.at(-1);
    if (!last) return;
    // If the hand trembled or was slow, the system reports the second half of a double click as a first click (`detail` 1). So this half is
    // ignored, too. But if the mouse reached this place in a single step, a screen reader or voice control moved it there, and the press
    // counts.
    if (ignored && hasJumped && event.detail === 1) {
      ignoredEvents.clear();
      take(ignored, control!);
      event.target!.dispatchEvent(new PointerEvent(ignored.type, ignored));
    }
    // After a touch, the browser also sends mouse events. On a busy page, these may come as late as after the next touch, so they are
    // checked here, too.
    else if (isSoon(event, last.event) && !isMeant(last, event, controlOf(event.target as Element)))
      for (const type of ['mousedown', 'mouseup', 'click', 'dblclick']) ignoredEvents.add(type);
  }

  function continuePress(event: Event) {
    // Clicks by a key or a screen reader have the `detail` 0, and always count.
    if (!event.isTrusted || (event.type === 'click' && !(event as MouseEvent).detail)) return;
    if (event.type === 'mousedown') beginMouse(event as MouseEvent);
    if (ignoredEvents.delete(event.type)) {
      event.stopImmediatePropagation();
      // Do not prevent `touchstart`, because the finger may still begin to scroll.
      if (event.type !== 'touchstart' && event.cancelable) event.preventDefault();
      // After a prevented `touchend`, the browser sends no further events.
      if (event.type === 'touchend') ignoredEvents.clear();
    } else if (event.type === 'click' && recent.length) recent.at(-1)!.click = event;
  }

  function move(event: PointerEvent) {
    moves += event.getCoalescedEvents?.().length || 1;
  }

  /** The browser cancels a press when the finger begins to scroll. Such a press cannot be the first half of a double click. */
  function cancelPress({ isPrimary }: PointerEvent) {
    if (!isPrimary) return;
    if (!ignored) recent.pop();
    ignoredEvents.clear();
  }

  function pressKey(event: KeyboardEvent) {
    if (!event.repeat) {
      endDoubleClick();
      heldKey = event;
      return;
    }
    if (!KEYS_THAT_PRESS_BUTTONS.test(event.key) || event.isComposing) return;
    event.stopImmediatePropagation();
    // A held key may continue to write or scroll in the element where it was pressed.
    const goesOn = event.target === heldKey?.target && !heldKey?.defaultPrevented;
    if (!goesOn || (event.key === 'Enter' && !(event.target instanceof HTMLTextAreaElement))) event.preventDefault();
  }

  // `capture` makes these listeners run before all others.
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  addEventListener('pointerdown', begin, options);
  addEventListener('pointermove', move, options);
  addEventListener('pointercancel', cancelPress, options);
  for (const type of PRESS_EVENTS)
    addEventListener(type, continuePress, { ...options, passive: type === 'touchstart' });
  addEventListener('keydown', pressKey, options);
  return () => listening.abort();
}
