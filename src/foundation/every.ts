/** Runs `step` again and again. Returns the undo. */
export function every(ms: number, step: () => void): () => void {
  const timer = setInterval(step, ms);
  return () => clearInterval(timer);
}
