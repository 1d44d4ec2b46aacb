/** The longest time between the two presses of a double click. */
const MAX_DOUBLE_CLICK_INTERVAL_MS = 500;
/** The greatest distance between the two presses of a double click. */
const MAX_DOUBLE_CLICK_DISTANCE_PX = 32;
/**
 * To find the controls around a press, this file looks at points at these distances from it, in px to each side. The steps between the
 * points are smaller than any control, so none is missed.
 */
const OFFSETS_TO_FIND_BUTTONS_SECOND_CLICK_COULD_HIT_PX = [
  -MAX_DOUBLE_CLICK_DISTANCE_PX,
  -16,
  0,
  16,
  MAX_DOUBLE_CLICK_DISTANCE_PX,
];

/**
 * Elements that react to a press. If the user presses something else, such as the background of a dialog, the pressed element itself is
 * treated as the control.
 */
const PRESSABLE_ELEMENTS_SELECTOR = 'a, button, input, textarea, select, summary, label, [tabindex]';

type Place = { readonly name: string; readonly box: DOMRect };
type Press = {
  readonly control: Element;
  readonly event: PointerEvent;
  /** The controls near the pressed point, with the names and places that they had before the press had any effect. */
  readonly around: ReadonlyMap<Element, Place>;
  click?: Event;
};

const controlOf = (element: Element) => element.closest(PRESSABLE_ELEMENTS_SELECTOR) ?? element;

/**
 * A text that changes when a button begins to do something else: its title or label, and whether it has opened something. A title is
 * preferred, because a label may contain a number that changes. For elements that are no buttons or links, the text is empty.
 */
function nameOf(control: Element): string {
  if (!control.matches('a, button')) return '';
  const name = control.getAttribute('title') ?? control.getAttribute('aria-label') ?? control.textContent;
  return `${control.getAttribute('aria-expanded')} ${name}`;
}

function lookAround({ clientX, clientY }: PointerEvent): Press['around'] {
  const around = new Map<Element, Place>();
  for (const x of OFFSETS_TO_FIND_BUTTONS_SECOND_CLICK_COULD_HIT_PX)
    for (const y of OFFSETS_TO_FIND_BUTTONS_SECOND_CLICK_COULD_HIT_PX) {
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

/** The event at which a press has its effect: the click, except after a long press, which has its effect before the finger is lifted. */
const effectiveEvent = ({ click, event }: Press) => (click && !click.defaultPrevented ? click : event);

const isSoon = (next: Event, former: Event) => next.timeStamp - former.timeStamp < MAX_DOUBLE_CLICK_INTERVAL_MS;

/**
 * Whether the user meant the second press of a double click, so that it must not be ignored. That is so if it is too far from the first
 * press, or if the control under it was already there when the double click began, and still does the same.
 */
function isMeant({ control, around, event: first }: Press, second: MouseEvent, reached: Element): boolean {
  if (distance(first, second) > MAX_DOUBLE_CLICK_DISTANCE_PX) return true;
  const before = around.get(reached);
  return before?.name === nameOf(reached) && (reached === control || contains(before.box, second));
}

const PRESS_EVENTS = ['pointerup', 'mousedown', 'mouseup', 'touchstart', 'touchend', 'click', 'dblclick'] as const;
const KEYS_THAT_PRESS_BUTTONS_ONCE_IF_HELD = /^(Enter| |Escape)$/;

/**
 * Ignores the second press of a double click if it would hit something else than the user meant: a control that has just appeared there, or
 * a button that does something else by now. All other presses have their effect without a delay. If a key is held down, it presses a button
 * only once.
 */
export function followPresses(): () => void {
  /** The latest presses that were not ignored. Each of them can be the first press of a double click. */
  let recent: Press[] = [];
  /**
   * The event of the last press, if that press is ignored. A press causes several events, and `ignoredEvents` contains the types of those
   * that are still to come.
   */
  let ignored: PointerEvent | undefined;
  const ignoredEvents = new Set<string>();
  /** How many times the mouse has moved since its button was last pressed. */
  let moves = 0;
  let lastPlace = { clientX: 0, clientY: 0 };
  let hasJumped = false;
  let control: Element | undefined;
  let heldKey: KeyboardEvent | undefined;

  const take = (event: PointerEvent, control: Element) =>
    void recent.push({ control, event, around: lookAround(event) });

  /** Called when the user presses a key or another mouse button. The next click is then not the second press of a double click. */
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
    // If the two presses hit different controls, the browser must not report a double click. Some systems would, because they allow a long
    // pause between the presses.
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
    // A screen reader or voice control may have made the press that was ignored as the second of a double click. This is recognised by the
    // mouse, which has jumped here in a single step, and by the system, which reports a single click (`detail` 1). Then accept the press
    // after all.
    if (ignored && hasJumped && event.detail === 1) {
      ignoredEvents.clear();
      take(ignored, control!);
      event.target!.dispatchEvent(new PointerEvent(ignored.type, ignored));
    }
    // After a touch, the browser also sends mouse events. If the page is busy, they may only arrive after the next touch. So check here,
    // too, whether the user meant to press what is now under the finger.
    else if (isSoon(event, last.event) && !isMeant(last, event, controlOf(event.target as Element)))
      for (const type of ['mousedown', 'mouseup', 'click', 'dblclick']) ignoredEvents.add(type);
  }

  function continuePress(event: Event) {
    // Clicks by keyboard or screen reader have the `detail` 0. They are never ignored.
    if (!event.isTrusted || (event.type === 'click' && !(event as MouseEvent).detail)) return;
    if (event.type === 'mousedown') beginMouse(event as MouseEvent);
    if (ignoredEvents.delete(event.type)) {
      event.stopImmediatePropagation();
      // Do not prevent `touchstart`, because the user may still begin to scroll with this finger.
      if (event.type !== 'touchstart' && event.cancelable) event.preventDefault();
      // If `touchend` is prevented, the browser sends no further events for this touch.
      if (event.type === 'touchend') ignoredEvents.clear();
    } else if (event.type === 'click' && recent.length) recent.at(-1)!.click = event;
  }

  function move(event: PointerEvent) {
    moves += event.getCoalescedEvents?.().length || 1;
  }

  /** The browser cancels a press when the finger begins to scroll. Such a press is not the first of a double click. */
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
    if (!KEYS_THAT_PRESS_BUTTONS_ONCE_IF_HELD.test(event.key) || event.isComposing) return;
    event.stopImmediatePropagation();
    // If the user holds a key down in a text field or list, it may continue to write in the field or scroll the list.
    const goesOn = event.target === heldKey?.target && !heldKey?.defaultPrevented;
    if (!goesOn || (event.key === 'Enter' && !(event.target instanceof HTMLTextAreaElement))) event.preventDefault();
  }

  // With `capture`, these listeners run before those of the page's elements, so that they can stop an event.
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
