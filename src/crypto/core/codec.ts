/**
 * How the core's values are written as JSON and read back. Each is described once; type, writing and strict reading
 * follow from the description. Whatever does not fit is refused with a text that quotes nothing.
 */
import { type Bytes, fromBase64Url, fromHex, toBase64Url, toHex } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';

export type Codec<T> = { write(value: T): unknown; read(json: unknown): T };
export type Value<C> = C extends Codec<infer T> ? T : never;

export function unreadable(): never {
  throw new CryptoError('serialization failure');
}

/** The protocol's version. It names the primitives; there is nothing to negotiate, so there is nothing to downgrade. */
export const SUITE = 'halvex/1';
export const suite: Codec<string> = {
  write: (value) => value,
  read: (json) => {
    if (typeof json !== 'string') unreadable();
    if (json !== SUITE) throw new CryptoError('handshake rejected: suite mismatch, no downgrade');
    return SUITE;
  },
};

export const text = (form: RegExp): Codec<string> => ({
  write: (value) => value,
  read: (json) => (typeof json === 'string' && form.test(json) ? json : unreadable()),
});
export const anyText = text(/^/);
/** Exactly as identifiers are compared, so that one person or group has one form only. */
export const personDid = text(/^did:quor:[0-9a-f]{32}$/);
export const groupId = text(/^[!-@[-~]{1,128}$/);

export const oneOf = <const T extends string>(...words: readonly T[]): Codec<T> => ({
  write: (value) => value,
  read: (json) => words.find((word) => word === json) ?? unreadable(),
});

/** Whole, from 0. */
export const count: Codec<number> = {
  write: (value) => value,
  read: (json) => (Number.isSafeInteger(json) && (json as number) >= 0 ? (json as number) : unreadable()),
};

/** Base64url; any length when none is given. */
export const bytes = (length?: number): Codec<Bytes> => ({
  write: toBase64Url,
  read: (json) => checked(typeof json === 'string' ? fromBase64Url(json) : null, length),
});
export const hexBytes = (length: number): Codec<Bytes> => ({
  write: toHex,
  read: (json) => checked(typeof json === 'string' ? fromHex(json) : null, length),
});
const checked = (value: Bytes | null, length = value?.length): Bytes =>
  value && value.length === length ? value : unreadable();

/** Left out when null. */
export const optional = <T>(inner: Codec<T>): Codec<T | null> => ({
  write: (value) => (value === null ? undefined : inner.write(value)),
  read: (json) => (json === undefined ? null : inner.read(json)),
});

export const list = <T>(item: Codec<T>, max = Number.POSITIVE_INFINITY): Codec<readonly T[]> => ({
  write: (values) => values.map(item.write),
  read: (json) => (Array.isArray(json) && json.length <= max ? json.map(item.read) : unreadable()),
});

/** Fields that it does not name are ignored: others may add theirs. */
export function record<T extends object>(fields: { readonly [K in keyof T]: Codec<T[K]> }): Codec<T> {
  const entries = Object.entries(fields) as [keyof T & string, Codec<unknown>][];
  return {
    write: (value) => {
      const json: Record<string, unknown> = {};
      for (const [name, codec] of entries) json[name] = codec.write(value[name]);
      return json;
    },
    read: (json) => {
      if (typeof json !== 'object' || json === null) unreadable();
      const given = json as Record<string, unknown>;
      return Object.fromEntries(
        entries.map(([name, codec]) => [name, codec.read(Object.hasOwn(given, name) ? given[name] : undefined)]),
      ) as T;
    },
  };
}

/** The platform's own message would quote the text. */
export function parseJson(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    unreadable();
  }
}

export const print = <T>(codec: Codec<T>, value: T): string => JSON.stringify(codec.write(value));
export const parse = <T>(codec: Codec<T>, json: string): T => codec.read(parseJson(json));
