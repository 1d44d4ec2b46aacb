/** Whether a field has the focus, so that the next key is meant for it. */
export const isTyping = (): boolean =>
  globalThis.document?.activeElement?.matches('input, textarea, [contenteditable]') ?? false;
