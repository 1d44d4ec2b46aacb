/** Every way in which the core may fail. The texts are matched by callers; none of them quotes what it was given. */
export type FailureText =
  | 'session not established'
  | 'duplicate message rejected'
  | 'skipped-key window exceeded'
  | 'signature verification failed'
  | `prekey bundle invalid: ${'unreadable' | 'another identity' | 'no one-time keys' | 'signature' | 'keys'}`
  | 'decryption failure or authentication tag mismatch'
  | 'handshake rejected: suite mismatch, no downgrade'
  | 'handshake rejected: backup passphrase too short (min 8)'
  | 'handshake rejected: account passphrase too short (min 8)'
  | 'handshake rejected: not an account key file'
  | 'invalid key or nonce length'
  | 'serialization failure'
  | 'crypto engine missing'
  | 'encryption failure';

export class CoreError extends Error {
  constructor(text: FailureText) {
    super(text);
  }
}

/** Lets no other error out: a library's or the platform's own text may quote keys or plaintext. */
export function guarded<T extends Record<string, (...args: never[]) => unknown>>(operations: T): T {
  const hide = (error: unknown) => (error instanceof CoreError ? error : new CoreError('encryption failure'));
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
