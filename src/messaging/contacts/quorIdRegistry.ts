/** A cache of handles on this device, so that people are found and named without a network. Shared by all tabs. */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { entryOf } from '../../foundation/entryOf';
import { readDid, readFields, readFilledText, readText } from '../../foundation/readers';
import type { Did } from '../../foundation/records';

export const QUORID_REGISTRY_KEY: LocalKey = 'halvex_quorid_registry_v1';

export type QuorIdProfile = { nickname: string; avatarEmoji: string; did: Did };
export type QuorIdRegistry = {
  byQuorId: Readonly<Record<string, Did>>;
  byDid: Readonly<Record<Did, string>>;
  profiles: Readonly<Record<string, QuorIdProfile>>;
};

const withoutEntry = <V>(map: Readonly<Record<string, V>>, key: string): Readonly<Record<string, V>> =>
  Object.fromEntries(Object.entries(map).filter(([name]) => name !== key));

const readMap = <V>(value: unknown, readEntry: (entry: unknown) => V | undefined): Readonly<Record<string, V>> =>
  Object.fromEntries(
    Object.entries(readFields(value) ?? {}).flatMap(([key, entry]) => {
      const read = readEntry(entry);
      return read === undefined ? [] : [[key, read]];
    }),
  );

function readProfile(value: unknown): QuorIdProfile | undefined {
  const fields = readFields(value);
  const did = readDid(fields?.did);
  if (!fields || !did) return undefined;
  return { nickname: readText(fields.nickname) ?? '', avatarEmoji: readText(fields.avatarEmoji) ?? '', did };
}

export function loadRegistry(): QuorIdRegistry {
  const fields = readFields(readLocalJson(QUORID_REGISTRY_KEY));
  return {
    byQuorId: readMap(fields?.byQuorId, readDid),
    byDid: readMap(fields?.byDid, readFilledText),
    profiles: readMap(fields?.profiles, readProfile),
  };
}

export const saveRegistry = (registry: QuorIdRegistry): void => void writeLocalJson(QUORID_REGISTRY_KEY, registry);

/** Forgets that this person has this handle. If the cache has another handle for them by now, that one stays. */
const withoutHandleOf = (byDid: QuorIdRegistry['byDid'], did: Did | undefined, handle: string) =>
  did && entryOf(byDid, did) === handle ? withoutEntry(byDid, did) : byDid;

/**
 * Stores who owns a handle. `handle` and `did` must be in the form that the functions `normalize` and `normalizeDid` return. Empty fields
 * of the profile do not replace old ones.
 */
export function bindHandle(
  { byQuorId, byDid, profiles }: QuorIdRegistry,
  handle: string,
  did: Did,
  profile: { nickname?: string; avatarEmoji?: string },
): QuorIdRegistry {
  const [owner, stored] = [entryOf(byQuorId, handle), entryOf(profiles, handle)];
  const old = owner === did ? stored : undefined;
  return {
    byQuorId: { ...byQuorId, [handle]: did },
    byDid: { ...(owner === did ? byDid : withoutHandleOf(byDid, owner, handle)), [did]: handle },
    profiles: {
      ...profiles,
      [handle]: {
        nickname: profile.nickname || old?.nickname || handle,
        avatarEmoji: profile.avatarEmoji || old?.avatarEmoji || '⚡',
        did,
      },
    },
  };
}

export const releaseHandle = ({ byQuorId, byDid, profiles }: QuorIdRegistry, handle: string): QuorIdRegistry => ({
  byQuorId: withoutEntry(byQuorId, handle),
  byDid: withoutHandleOf(byDid, entryOf(byQuorId, handle), handle),
  profiles: withoutEntry(profiles, handle),
});
