/**
 * A request that fails with an "AbortError" when the answer, its body included, takes longer than the limit.
 * A limit of 0 waits for ever.
 */
export function fetchWithTimeout(url: string, options: RequestInit = {}, limitMs = 8_000): Promise<Response> {
  if (limitMs <= 0) return fetch(url, options);
  const controller = new AbortController();
  // Runs on after the head has arrived, since the body may hang; once it is read, this does nothing.
  AbortSignal.timeout(limitMs).addEventListener('abort', () =>
    controller.abort(new DOMException(`The request was aborted after ${limitMs} ms`, 'AbortError')),
  );
  const { signal } = options;
  const stop = () => controller.abort(signal?.reason);
  if (signal?.aborted) stop();
  signal?.addEventListener('abort', stop);
  return fetch(url, { ...options, signal: controller.signal });
}
