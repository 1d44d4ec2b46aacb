/** Between two long steps: the page draws, and hears what was tapped. */
export const letDraw = (): Promise<void> => new Promise((next) => setTimeout(next));
