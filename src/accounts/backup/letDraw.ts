/** Between two long steps: the page draws, and hears what was tapped. Nobody sees a hidden one, whose timers sleep for a second. */
export const letDraw = (): Promise<void> =>
  globalThis.document?.hidden ? Promise.resolve() : new Promise((next) => setTimeout(next));
