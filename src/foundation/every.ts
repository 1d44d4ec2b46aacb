/** Runs `step` every `ms` milliseconds. Returns the undo. */
export function every(ms: number, step: () => void): () => void {
  const timer = setInterval(step, ms);
  return () => clearInterval(timer);
}
