/** A double click takes no longer. */
const DOUBLE_MS = 500;
/** How far from the first half the second one may land. */
const FINGERTIP_PX = 32;
/** No control is smaller than a step. */
const AROUND_PX = [-FINGERTIP_PX, -16, 0, 16, FINGERTIP_PX];

/** What a press is for. Anywhere else it is for the very element that it hits, such as the ground behind a dialog. */
const CONTROL = 'a, button, input, textarea, select, summary, label, [tabindex]';

type Place = { readonly name: string; readonly box: DOMRect };
type Press = {
  readonly control: Element;
  readonly event: PointerEvent;
  /** What lay within its reach before it did anything. */
  readonly around: ReadonlyMap<Element, Place>;
  click?: Event;
};

const controlOf = (element: Element) => element.closest(CONTROL) ?? element;

/**
 * Only a button is another one by another name, or where it would close what it has opened. A row of text is the same one with other
 * words in it, and so is a button whose title says what it does while its label counts.
 */
function nameOf(control: Element): string {
  if (!control.matches('a, button')) return '';
  const name = control.getAttribute('title') ?? control.getAttribute('aria-label') ?? control.textContent;
  return `${control.getAttribute('aria-expanded')} ${name}`;
}

function lookAround({ clientX, clientY }: PointerEvent): Press['around'] {
  const around = new Map<Element, Place>();
  for (const x of AROUND_PX)
    for (const y of AROUND_PX) {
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

/** A click that was prevented has only ended a hold, which did its work before. */
const acted = ({ click, event }: Press) => (click && !click.defaultPrevented ? click : event);

const isSoon = (next: Event, former: Event) => next.timeStamp - former.timeStamp < DOUBLE_MS;

/** Whether somebody who presses here means something that the first press could have meant, too. */
function isMeant({ control, around, event: first }: Press, second: MouseEvent, reached: Element): boolean {
  if (distance(first, second) > FINGERTIP_PX) return true;
  const before = around.get(reached);
  return before?.name === nameOf(reached) && (reached === control || contains(before.box, second));
}

const REST_OF_PRESS = ['pointerup', 'mousedown', 'mouseup', 'touchstart', 'touchend', 'click', 'dblclick'] as const;
const PRESSING_KEYS = /^(Enter| |Escape)$/;

/**
 * The second half of a double click belongs to what the first one hit: where something else lies by then, or the same button means
 * something else, it does nothing. All other presses count at once. Nor does a key press again while it is held.
 */
export function followPresses(): () => void {
  /** Those that counted. */
  let recent: Press[] = [];
  /** The last press, if it does nothing, and what is still to come of it. */
  let unmeant: PointerEvent | undefined;
  const toCome = new Set<string>();
  /** Of the mouse, since it pressed last. */
  let moves = 0;
  let lastPlace = { clientX: 0, clientY: 0 };
  let hasJumped = false;
  let control: Element | undefined;
  let heldKey: KeyboardEvent | undefined;

  const take = (event: PointerEvent, control: Element) =>
    void recent.push({ control, event, around: lookAround(event) });

  /** Whoever types in between, or presses the other button, clicks twice on purpose. */
  function beginAnew() {
    recent = [];
    toCome.clear();
  }

  function begin(event: PointerEvent) {
    // Those of scripts, and of a second finger, are no part of a double click.
    if (!event.isTrusted || !event.isPrimary) return;
    if (event.button !== 0) return beginAnew();
    toCome.clear();
    unmeant = undefined;
    hasJumped = event.pointerType === 'mouse' && (moves === 1 || (!moves && distance(event, lastPlace) > 0));
    moves = 0;
    lastPlace = event;
    const before = control;
    const reached = controlOf(event.target as Element);
    control = reached;
    // However slowly somebody clicks.
    if (reached !== before) toCome.add('dblclick');
    recent = recent.filter((press) => isSoon(event, acted(press)));
    if (recent.every((press) => isMeant(press, event, reached))) return take(event, reached);
    unmeant = event;
    for (const type of REST_OF_PRESS) toCome.add(type);
    event.stopImmediatePropagation();
  }

  function beginMouse(event: MouseEvent) {
    const last = recent.at(-1);
    if (!last) return;
    // The system counts the clicks of a mouse, and begins anew where a hand trembles, or was slow. A mouse that came there in one step
    // was moved by no hand: screen readers and voices jump to what is named.
    if (unmeant && hasJumped && event.detail === 1) {
      toCome.clear();
      take(unmeant, control!);
      event.target!.dispatchEvent(new PointerEvent(unmeant.type, unmeant));
    }
    // The click of a finger comes late, and after the next touch where the page is busy.
    else if (isSoon(event, last.event) && !isMeant(last, event, controlOf(event.target as Element)))
      for (const type of ['mousedown', 'mouseup', 'click', 'dblclick']) toCome.add(type);
  }

  function goOn(event: Event) {
    // A key or a screen reader clicks without a pointer, and counts no clicks.
    if (!event.isTrusted || (event.type === 'click' && !(event as MouseEvent).detail)) return;
    if (event.type === 'mousedown') beginMouse(event as MouseEvent);
    if (toCome.delete(event.type)) {
      event.stopImmediatePropagation();
      // A finger may still begin to scroll.
      if (event.type !== 'touchstart' && event.cancelable) event.preventDefault();
      // Nothing follows.
      if (event.type === 'touchend') toCome.clear();
    } else if (event.type === 'click' && recent.length) recent.at(-1)!.click = event;
  }

  function move(event: PointerEvent) {
    moves += event.getCoalescedEvents?.().length || 1;
  }

  /** A finger that scrolls presses nothing. */
  function forget({ isPrimary }: PointerEvent) {
    if (!isPrimary) return;
    if (!unmeant) recent.pop();
    toCome.clear();
  }

  function pressKey(event: KeyboardEvent) {
    if (!event.repeat) {
      beginAnew();
      heldKey = event;
      return;
    }
    if (!PRESSING_KEYS.test(event.key) || event.isComposing) return;
    event.stopImmediatePropagation();
    // It may go on writing or scrolling where it has begun to.
    const goesOn = event.target === heldKey?.target && !heldKey?.defaultPrevented;
    if (!goesOn || (event.key === 'Enter' && !(event.target instanceof HTMLTextAreaElement))) event.preventDefault();
  }

  // Before everybody else.
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  addEventListener('pointerdown', begin, options);
  addEventListener('pointermove', move, options);
  addEventListener('pointercancel', forget, options);
  for (const type of REST_OF_PRESS) addEventListener(type, goOn, { ...options, passive: type === 'touchstart' });
  addEventListener('keydown', pressKey, options);
  return () => listening.abort();
}
