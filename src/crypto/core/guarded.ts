import { CryptoError } from '../CryptoError';

/** Lets no error out but the core's own: a library's or the platform's own text may quote keys or plaintext. */
export function guarded<T extends Record<string, (...args: never[]) => unknown>>(operations: T): T {
  const hide = (error: unknown) => (error instanceof CryptoError ? error : new CryptoError('encryption failure'));
  const guard =
    (operation: (...args: never[]) => unknown) =>
    (...args: never[]) => {
      try {
        const result = operation(...args);
        return result instanceof Promise
          ? result.catch((error) => {
              throw hide(error);
            })
          : result;
      } catch (error) {
        throw hide(error);
      }
    };
  return Object.fromEntries(Object.entries(operations).map(([name, run]) => [name, guard(run)])) as T;
}
