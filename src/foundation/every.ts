/** Runs `step` every `ms` milliseconds. Returns a function that stops this. */
export function every(ms: number, step: () => void): () => void {
  const timer = setInterval(step, ms);
  return () => clearInterval(timer);
}
