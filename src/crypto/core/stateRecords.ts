/**
 * Sessions and group keys in memory, one record for each peer, own sender key and group member. Changed records are
 * remembered, so that sending a message stores one record and not all of them.
 */
import { type Codec, failAsUnreadable, parseJson, print } from './codec';
import { type MemberKeys, memberKeysCodec, type OwnKey, ownKeyCodec } from './senderKeys';
import { type Peer, peerCodec } from './sessions';

type Kinds = { peer: Peer; own: OwnKey; member: MemberKeys };
type Kind = keyof Kinds;
const codecs: { [K in Kind]: Codec<Kinds[K]> } = { peer: peerCodec, own: ownKeyCodec, member: memberKeysCodec };

/** A session, or the keys of a group, as it is kept in memory. `text` is its JSON, made when it is first needed. */
type Entry = { kind: Kind; value: Kinds[Kind]; text?: string };

const CRYPTO_STATE_FORMAT_VERSION = 1;

export function joinRecords(records: Iterable<readonly [name: string, text: string]>): string {
  let members = '';
  for (const [name, text] of records) members += `${members && ','}${JSON.stringify(name)}:${text}`;
  return `{"version":${CRYPTO_STATE_FORMAT_VERSION},"sessions":{${members}}}`;
}

function readEntry(name: string, json: unknown): Entry | null {
  const kind = name.slice(0, name.indexOf(' ')) as Kind;
  if (!Object.hasOwn(codecs, kind)) return null;
  try {
    return { kind, value: codecs[kind].read(json) };
  } catch {
    return null;
  }
}

const textOf = (entry: Entry): string => {
  entry.text ??= print(codecs[entry.kind] as Codec<Kinds[Kind]>, entry.value);
  return entry.text;
};

export function createStateRecords() {
  let entries = new Map<string, Entry>();
  const changed = new Set<string>();

  return {
    get: <K extends Kind>(kind: K, key: string) => entries.get(`${kind} ${key}`)?.value as Kinds[K] | undefined,

    set<K extends Kind>(kind: K, key: string, value: Kinds[K] | null) {
      const name = `${kind} ${key}`;
      if (value) entries.set(name, { kind, value });
      else entries.delete(name);
      changed.add(name);
    },

    all: <K extends Kind>(wanted: K) =>
      Array.from(entries).flatMap(([name, { kind, value }]): [key: string, value: Kinds[K]][] =>
        kind === wanted ? [[name.slice(kind.length + 1), value as Kinds[K]]] : [],
      ),

    /**
     * Skips unreadable records. If a session cannot be read, only that one is lost, and a new session will replace it.
     */
    load(text: string) {
      const state = parseJson(text) as { version?: unknown; sessions?: unknown } | null;
      const sessions = state?.sessions;
      if (
        (state?.version ?? CRYPTO_STATE_FORMAT_VERSION) !== CRYPTO_STATE_FORMAT_VERSION ||
        typeof sessions !== 'object' ||
        !sessions
      )
        failAsUnreadable();
      const loaded = new Map<string, Entry>();
      for (const [name, json] of Object.entries(sessions)) {
        const entry = readEntry(name, json);
        if (entry) loaded.set(name, entry);
      }
      changed.clear();
      for (const name of [...entries.keys(), ...Object.keys(sessions)]) if (!loaded.has(name)) changed.add(name);
      entries = loaded;
    },

    print: () => joinRecords(Array.from(entries, ([name, entry]) => [name, textOf(entry)] as const)),

    /**
     * Returns the records of sessions and group keys that have changed since the last call, by name; null for a deleted record. With
     * `everything`, returns all records.
     */
    takeChanges(everything: boolean): Record<string, string | null> {
      const names = everything ? [...entries.keys(), ...changed] : [...changed];
      changed.clear();
      return Object.fromEntries(
        names.map((name) => {
          const entry = entries.get(name);
          return [name, entry ? textOf(entry) : null];
        }),
      );
    },
  };
}
