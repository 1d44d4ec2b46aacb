/** The clipboard: the phone's, the browser's, or the old copy command where a browser refuses the first two. */
import { nativeBridge } from './nativeBridge';

/** Needs a selected field in the page. It stands beside whatever has the focus, so that no open layer takes it away. */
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

/** Rejects with "empty" or "copy_failed". */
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
      // The next way may work.
    }
  }
  throw new Error('copy_failed');
}

/** Null when it cannot be read. */
export async function readClipboardText(): Promise<string | null> {
  try {
    const { value } = await nativeBridge.call('Clipboard', 'read');
    if (typeof value === 'string') return value;
  } catch {
    // Not in the shell, or refused.
  }
  try {
    return await navigator.clipboard.readText();
  } catch {
    return null;
  }
}
