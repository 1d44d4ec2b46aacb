/** Whether a field for typing has the focus, so that the next key belongs to it. */
export const isTyping = (): boolean =>
  globalThis.document?.activeElement?.matches('input, textarea, [contenteditable]') ?? false;
