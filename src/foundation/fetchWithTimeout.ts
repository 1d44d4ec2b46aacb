/**
 * Like `fetch`, but fails with an "AbortError" if the response, including its body, takes longer than the timeout. A timeout of 0 waits for
 * ever.
 */
export function fetchWithTimeout(url: string, options: RequestInit = {}, timeoutMs = 8_000): Promise<Response> {
  if (timeoutMs <= 0) return fetch(url, options);
  const controller = new AbortController();
  // The timeout goes on after the headers have arrived, because the body may hang. Once the body was read, the timeout has no effect.
  AbortSignal.timeout(timeoutMs).addEventListener('abort', () =>
    controller.abort(new DOMException(`The request was aborted after ${timeoutMs} ms`, 'AbortError')),
  );
  const { signal } = options;
  const stop = () => controller.abort(signal?.reason);
  if (signal?.aborted) stop();
  signal?.addEventListener('abort', stop);
  return fetch(url, { ...options, signal: controller.signal });
}
