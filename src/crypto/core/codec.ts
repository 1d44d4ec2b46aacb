/**
 * Writes the values of the crypto core as JSON and reads them back. Each value is described once; its type, writer and
 * strict reader follow from that. Errors never quote what was read.
 */
import { type Bytes, fromBase64Url, fromHex, toBase64Url, toHex } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';

export type Codec<T> = { write(value: T): unknown; read(json: unknown): T };
export type Value<C> = C extends Codec<infer T> ? T : never;

export function failAsUnreadable(): never {
  throw new CryptoError('serialization failure');
}

/**
 * The version of the encryption protocol, which fixes all its algorithms. Nothing is negotiated, so nobody can force a
 * weaker version.
 */
export const REQUIRED_CIPHER_SUITE = 'halvex/1';
export const suite: Codec<string> = {
  write: (value) => value,
  read: (json) => {
    if (typeof json !== 'string') failAsUnreadable();
    if (json !== REQUIRED_CIPHER_SUITE) throw new CryptoError('handshake rejected: suite mismatch, no downgrade');
    return REQUIRED_CIPHER_SUITE;
  },
};

export const text = (form: RegExp): Codec<string> => ({
  write: (value) => value,
  read: (json) => (typeof json === 'string' && form.test(json) ? json : failAsUnreadable()),
});
export const anyText = text(/^/);
/** DIDs and group ids are only accepted in their normalized form, so that each person or group has exactly one. */
export const personDid = text(/^did:quor:[0-9a-f]{32}$/);
export const groupId = text(/^[!-@[-~]{1,128}$/);

export const oneOf = <const T extends string>(...words: readonly T[]): Codec<T> => ({
  write: (value) => value,
  read: (json) => words.find((word) => word === json) ?? failAsUnreadable(),
});

/** Reads and writes a whole number that is not negative. */
export const count: Codec<number> = {
  write: (value) => value,
  read: (json) => (Number.isSafeInteger(json) && (json as number) >= 0 ? (json as number) : failAsUnreadable()),
};

/** Reads and writes bytes as base64url text. Without `length`, any number of bytes is accepted. */
export const bytes = (length?: number): Codec<Bytes> => ({
  write: toBase64Url,
  read: (json) => checked(typeof json === 'string' ? fromBase64Url(json) : null, length),
});
export const hexBytes = (length: number): Codec<Bytes> => ({
  write: toHex,
  read: (json) => checked(typeof json === 'string' ? fromHex(json) : null, length),
});
const checked = (value: Bytes | null, length = value?.length): Bytes =>
  value && value.length === length ? value : failAsUnreadable();

/** Reads and writes a field that is left out of the JSON when it is null. */
export const optional = <T>(inner: Codec<T>): Codec<T | null> => ({
  write: (value) => (value === null ? undefined : inner.write(value)),
  read: (json) => (json === undefined ? null : inner.read(json)),
});

export const list = <T>(item: Codec<T>, max = Number.POSITIVE_INFINITY): Codec<readonly T[]> => ({
  write: (values) => values.map(item.write),
  read: (json) => (Array.isArray(json) && json.length <= max ? json.map(item.read) : failAsUnreadable()),
});

/** Reads and writes an object with these fields. Other fields are ignored, because the page may add its own. */
export function record<T extends object>(fields: { readonly [K in keyof T]: Codec<T[K]> }): Codec<T> {
  const entries = Object.entries(fields) as [keyof T & string, Codec<unknown>][];
  return {
    write: (value) => {
      const json: Record<string, unknown> = {};
      for (const [name, codec] of entries) json[name] = codec.write(value[name]);
      return json;
    },
    read: (json) => {
      if (typeof json !== 'object' || json === null) failAsUnreadable();
      const given = json as Record<string, unknown>;
      return Object.fromEntries(
        entries.map(([name, codec]) => [name, codec.read(Object.hasOwn(given, name) ? given[name] : undefined)]),
      ) as T;
    },
  };
}

/** Throws our own error, because the browser's error would quote the text, which may contain keys. */
export function parseJson(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    failAsUnreadable();
  }
}

export const print = <T>(codec: Codec<T>, value: T): string => JSON.stringify(codec.write(value));
export const parse = <T>(codec: Codec<T>, json: string): T => codec.read(parseJson(json));
