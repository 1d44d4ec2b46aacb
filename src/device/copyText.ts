/**
 * Access to the clipboard. Tries the phone app's clipboard first, then the browser's clipboard API, and then
 * `document.execCommand('copy')`, which works in more browsers.
 */
import { nativeBridge } from './nativeBridge';

/**
 * `execCommand` copies the text that is selected on the page, so this adds a text field for a moment. The field is added next to the
 * focused element, because an open dialog does not let fields outside it have the focus.
 */
function copyByCommand(text: string): boolean {
  const before = document.activeElement;
  const field = document.createElement('textarea');
  field.value = text;
  field.readOnly = true;
  field.style.cssText = 'position: fixed; top: 0; left: -9999px';
  (before?.parentElement ?? document.body).append(field);
  field.focus({ preventScroll: true });
  field.select();
  try {
    return document.execCommand('copy');
  } finally {
    field.remove();
    if (before instanceof HTMLElement) before.focus({ preventScroll: true });
  }
}

/** Copies a text to the clipboard. Throws the error "empty" if there is no text, and "copy_failed" if the browser refuses. */
export async function copyText(text: string | null | undefined): Promise<void> {
  if (!text) throw new Error('empty');
  const ways = [
    () => nativeBridge.call('Clipboard', 'write', { string: text }),
    () => navigator.clipboard.writeText(text),
    async () => {
      if (!copyByCommand(text)) throw new Error('copy_failed');
    },
  ];
  for (const copy of ways) {
    try {
      await copy();
      return;
    } catch {
      // This way to copy failed, so try the next one.
    }
  }
  throw new Error('copy_failed');
}

/** Reads the text in the clipboard. Null if that is not possible. */
export async function readClipboardText(): Promise<string | null> {
  try {
    const { value } = await nativeBridge.call('Clipboard', 'read');
    if (typeof value === 'string') return value;
  } catch {
    // Outside the phone app, or if the phone refuses, read the clipboard through the browser.
  }
  try {
    return await navigator.clipboard.readText();
  } catch {
    return null;
  }
}
