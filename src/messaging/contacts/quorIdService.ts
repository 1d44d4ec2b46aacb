/**
 * Short handles for people: "@alice" instead of 41 characters. The gateway keeps the directory. This device caches what it has learned, for
 * the case that the gateway does not answer.
 */

import { readLocal, removeLocal, writeLocal } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { authHeadersForDid } from '../../foundation/daemonTokens';
import { isUserDid, normalizeDid, QUOR_DID_PREFIX, sameDid } from '../../foundation/did';
import { entryOf } from '../../foundation/entryOf';
import type { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import type { BodyOf, UncheckedAnswer } from '../../foundation/gatewayRequests';
import { normalizeQuorId as normalize, checkHandle as validate } from '../../foundation/handle';
import { readNickname } from '../../foundation/nickname';
import { resolveHttpBase } from '../../foundation/origin';
import { readDid, readFields, readTrimmed } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import { bindHandle, loadRegistry, releaseHandle, saveRegistry } from './quorIdRegistry';

const TAKEN_HANDLE_KEY: LocalKey = 'halvex_taken_handle_v1';
const UNSHOWN_EMOJI_FOR_DIRECTORY_ENTRIES_WITHOUT_AVATAR = '⚡';
const USER_DIRECTORY_REQUEST_TIMEOUT_MS = 8_000;
const MAX_PUBLISH_USER_HANDLE_RETRIES = 2;
const PUBLISH_USER_HANDLE_RETRY_DELAY_INCREASE_MS = 1_500;

export type QuorIdAvailability = {
  /**
   * Whether the user may choose this handle. Also true if the gateway did not answer, because it checks again when the handle is published.
   */
  available: boolean;
  reason: 'invalid' | 'self' | 'taken' | 'available' | 'unanswered';
  normalizedId: string;
};
export type UserProfile = { quorId: string; did: Did; nickname: string; avatarEmoji: string };
export type UserSearchResult = {
  found: boolean;
  did: Did;
  quorId?: string;
  nickname: string;
  avatarEmoji: string;
  isSelf: boolean;
  reason: 'self' | 'found' | 'not_found' | 'unanswered' | 'invalid';
};
type Entry = { did?: Did; quorId?: string; nickname?: string; avatar?: string };

/** The default handle of a person who never chose one. */
const deriveDefaultQuorId = (did: Did): string =>
  `u_${
    did
      .replace(/[^a-z0-9]/gi, '')
      .slice(-8)
      .toLowerCase() || 'user'
  }`;

/** The name of a person who has none: the first 8 digits of their DID. */
const shortName = (did: Did) => did.slice(QUOR_DID_PREFIX.length, QUOR_DID_PREFIX.length + 8);

const nobody = (reason: 'invalid' | 'not_found' | 'unanswered', handle = ''): UserSearchResult => ({
  found: false,
  did: '',
  quorId: handle || undefined,
  nickname: '',
  avatarEmoji: reason === 'invalid' ? '🙂' : '👤',
  isSelf: false,
  reason,
});

const somebody = (user: Omit<UserSearchResult, 'found' | 'isSelf' | 'reason'>, myDid: Did): UserSearchResult => {
  const isSelf = sameDid(user.did, myDid);
  return { ...user, found: true, isSelf, reason: isSelf ? 'self' : 'found' };
};

type Deps = { fetch: typeof fetchWithTimeout };

export function createQuorIdService({ fetch }: Deps) {
  /** Counts how often the app has begun to publish the user's handle and name. By this, a retry notices that it is outdated. */
  let publications = 0;

  const get = (path: string, name: string) =>
    fetch(`${resolveHttpBase()}${path}${encodeURIComponent(name)}`, {}, USER_DIRECTORY_REQUEST_TIMEOUT_MS);

  /**
   * Asks the directory for a person. Returns 'unknown' only if the directory says that it has no such person, and 'unanswered' if the
   * gateway did not look, for example because it is too busy. Throws if there is no answer at all, or one that cannot be read.
   */
  async function lookUp(path: string, name: string): Promise<Entry | 'unknown' | 'unanswered'> {
    const response = await get(path, name);
    if (response.status === 404) return 'unknown';
    const fields: UncheckedAnswer<'GET /quorid/*'> | null = response.ok ? readFields(await response.json()) : null;
    if (!fields?.found) return fields?.found === false ? 'unknown' : 'unanswered';
    const did = normalizeDid(readDid(fields.did) ?? '');
    return {
      did: isUserDid(did) ? did : undefined,
      quorId: normalize(readTrimmed(fields.quor_id) ?? '') || undefined,
      nickname: readNickname(fields.nickname),
      avatar: readTrimmed(fields.avatar, 8),
    };
  }

  /** Stores a handle in this device's cache only. Returns false if it is invalid. */
  function registerQuorId(quorId: string, did: Did, nickname?: string, avatar?: string): boolean {
    const [handle, owner] = [normalize(quorId), normalizeDid(did)];
    if (!owner || !validate(handle).ok) return false;
    saveRegistry(bindHandle(loadRegistry(), handle, owner, { nickname, avatarEmoji: avatar }));
    return true;
  }

  function evictCachedQuorId(quorId: string): void {
    const [registry, handle] = [loadRegistry(), normalize(quorId)];
    if (entryOf(registry.byQuorId, handle) || entryOf(registry.profiles, handle))
      saveRegistry(releaseHandle(registry, handle));
  }

  const lookupQuorIdByDid = (did: Did): string | null => entryOf(loadRegistry().byDid, normalizeDid(did)) ?? null;
  const lookupDidByQuorId = (quorId: string): Did | null => entryOf(loadRegistry().byQuorId, normalize(quorId)) ?? null;

  function lookupProfile(quorIdOrDid: string): UserProfile | null {
    const { byDid, profiles } = loadRegistry();
    const own = entryOf(profiles, normalize(quorIdOrDid));
    const quorId = own ? normalize(quorIdOrDid) : entryOf(byDid, normalizeDid(quorIdOrDid));
    if (!quorId) return null;
    const profile = own ?? entryOf(profiles, quorId);
    return {
      quorId,
      did: own?.did ?? normalizeDid(quorIdOrDid),
      nickname: profile?.nickname || quorId,
      avatarEmoji: profile?.avatarEmoji || UNSHOWN_EMOJI_FOR_DIRECTORY_ENTRIES_WITHOUT_AVATAR,
    };
  }

  /** Asks the directory for a person's current handle. Null if they have none. Throws if there is no answer. */
  async function handleOf(did: Did): Promise<{ quorId: string; nickname: string; avatar: string } | null> {
    const entry = await lookUp('/quorid/by-did/', did);
    if (entry === 'unanswered') throw new Error('The directory does not answer');
    if (entry === 'unknown' || !entry.quorId) return null;
    registerQuorId(entry.quorId, did, entry.nickname, entry.avatar);
    return {
      quorId: entry.quorId,
      nickname: entry.nickname ?? entry.quorId,
      avatar: entry.avatar ?? UNSHOWN_EMOJI_FOR_DIRECTORY_ENTRIES_WITHOUT_AVATAR,
    };
  }

  /** Asks the directory for a person's current handle. Null if they have none or if there is no answer. */
  const askForHandle = (did: Did) => handleOf(did).catch(() => null);

  /** Searches for a person in this device's cache. Every complete DID counts as found. */
  function findUser(query: string, myDid: Did, myQuorId: string): UserSearchResult {
    const [text, handle] = [query.trim(), normalize(query)];
    if (!handle) return nobody('invalid');
    if (handle === normalize(myQuorId)) {
      const did = normalizeDid(myDid);
      return { found: true, did, quorId: handle, nickname: handle, avatarEmoji: '🙂', isSelf: true, reason: 'self' };
    }
    const owner = lookupDidByQuorId(handle);
    if (owner) {
      const profile = lookupProfile(handle);
      const [nickname, avatarEmoji] = [
        profile?.nickname ?? handle,
        profile?.avatarEmoji ?? UNSHOWN_EMOJI_FOR_DIRECTORY_ENTRIES_WITHOUT_AVATAR,
      ];
      return somebody({ did: owner, quorId: handle, nickname, avatarEmoji }, myDid);
    }
    const did = /^[0-9a-f]{32,64}$/i.test(text) ? QUOR_DID_PREFIX + handle : handle;
    if (did.startsWith(QUOR_DID_PREFIX)) {
      const profile = lookupProfile(did);
      const [nickname, avatarEmoji] = [profile?.nickname ?? shortName(did), profile?.avatarEmoji ?? '🙂'];
      return somebody({ did, quorId: profile?.quorId, nickname, avatarEmoji }, myDid);
    }
    return validate(handle).ok ? { ...nobody('not_found', handle), nickname: handle } : nobody('invalid');
  }

  /**
   * Publishes the user's handle. Returns true if the gateway has stored it at the first attempt. Otherwise returns false at once, and tries
   * twice more in the background, unless another person has the handle.
   */
  async function publishToGateway(quorId: string, did: Did, nickname: string, avatar: string): Promise<boolean> {
    const [handle, owner] = [normalize(quorId), normalizeDid(did)];
    if (!owner || !validate(handle).ok) return false;
    const body: BodyOf<'POST /quorid/register'> = {
      quor_id: handle,
      did: owner,
      nickname: nickname || handle,
      avatar: avatar || UNSHOWN_EMOJI_FOR_DIRECTORY_ENTRIES_WITHOUT_AVATAR,
    };
    const own = ++publications;

    async function register(): Promise<Response> {
      const headers = { 'Content-Type': 'application/json', ...authHeadersForDid(owner) };
      return fetch(`${resolveHttpBase()}/quorid/register`, { method: 'POST', headers, body: JSON.stringify(body) }, 0);
    }

    async function attempt(retries: number): Promise<boolean> {
      // The caller gets the result of the first attempt to publish the handle. Retries run in the background.
      const response = await register().catch(() => null);
      if (response?.ok) {
        console.info('[QuorIdService] published to gateway:', handle, owner);
        removeLocal(TAKEN_HANDLE_KEY);
        return true;
      }
      if (response?.status === 409) {
        console.warn('[QuorIdService] QuorID conflict: already taken on gateway:', handle);
        writeLocal(TAKEN_HANDLE_KEY, handle);
        dispatchWindowEvent('quorid:conflict', { quorId: handle });
      } else if (retries < MAX_PUBLISH_USER_HANDLE_RETRIES) {
        // Don't retry if the user has published another handle or name since. The retry would replace it in the directory.
        const again = () => own === publications && attempt(retries + 1);
        setTimeout(again, PUBLISH_USER_HANDLE_RETRY_DELAY_INCREASE_MS * (retries + 1));
      }
      return false;
    }
    return attempt(0);
  }

  return {
    normalize,
    validate,
    deriveDefaultQuorId,
    registerQuorId,
    evictCachedQuorId,
    lookupQuorIdByDid,
    lookupDidByQuorId,
    lookupProfile,
    findUser,
    loadRegistry,
    saveRegistry,

    async checkAvailability(quorId: string, myDid?: Did): Promise<QuorIdAvailability> {
      const normalizedId = normalize(quorId);
      if (!validate(normalizedId).ok) return { available: false, reason: 'invalid', normalizedId };
      let owner = lookupDidByQuorId(normalizedId);
      if (!owner) {
        const entry = await lookUp('/quorid/', normalizedId).catch(() => 'unanswered' as const);
        if (entry === 'unanswered') return { available: true, reason: entry, normalizedId };
        if (entry !== 'unknown' && entry.did && (entry.quorId ?? normalizedId) === normalizedId) {
          owner = entry.did;
          registerQuorId(normalizedId, owner, entry.nickname, entry.avatar);
        }
      }
      if (!owner) return { available: true, reason: 'available', normalizedId };
      const isMine = sameDid(owner, myDid);
      return { available: isMine, reason: isMine ? 'self' : 'taken', normalizedId };
    },

    handleOf,
    askForHandle,

    async lookupQuorIdByDidRemote(did: Did): ReturnType<typeof askForHandle> {
      const owner = normalizeDid(did);
      if (!owner.startsWith(QUOR_DID_PREFIX)) return null;
      const known = lookupProfile(owner);
      if (known) return { quorId: known.quorId, nickname: known.nickname, avatar: known.avatarEmoji };
      return askForHandle(owner);
    },

    /** Searches for a person in the directory. If there is no answer, searches in this device's cache. */
    async findUserRemote(query: string, myDid: Did, myQuorId: string): Promise<UserSearchResult> {
      const local = findUser(query, myDid, myQuorId);
      const handle = normalize(query);
      if (local.reason === 'self' || !handle) return local;
      const isHex = /^[0-9a-f]{8,64}$/.test(handle);
      const did = isHex || handle.startsWith('did:') ? (isHex ? QUOR_DID_PREFIX : '') + handle : '';

      const hit = (owner: Did, entry: Entry, quorId: string) => {
        registerQuorId(quorId, owner, entry.nickname, entry.avatar);
        const [nickname, avatarEmoji] = [
          entry.nickname ?? quorId,
          entry.avatar ?? UNSHOWN_EMOJI_FOR_DIRECTORY_ENTRIES_WITHOUT_AVATAR,
        ];
        return somebody({ did: owner, quorId, nickname, avatarEmoji }, myDid);
      };
      let isSure = true;
      /**
       * Sends one request to the directory. The result is empty if the directory finds nobody or did not look. Then the search goes on
       * in another way, for example by the person's DID.
       */
      async function ask(path: string, name: string): Promise<Entry> {
        const entry = await lookUp(path, name);
        isSure &&= entry !== 'unanswered';
        return typeof entry === 'string' ? {} : entry;
      }
      try {
        for (const path of validate(handle).ok ? ['/quorid/search/', '/quorid/'] : ['/quorid/search/']) {
          const entry = await ask(path, handle);
          if (entry.did) return hit(entry.did, entry, entry.quorId ?? handle);
        }
        if (did) {
          const entry = await ask('/quorid/by-did/', did);
          if (entry.quorId) return hit(did, entry, entry.quorId);
          // A person without a handle may have published their keys, so that others can write to them by their DID.
          const bundle = await get('/prekeys/', did);
          if (bundle.ok && readFields(await bundle.json())?.identity_key)
            return hit(did, { nickname: shortName(did), avatar: '👤' }, deriveDefaultQuorId(did));
        }
      } catch {
        isSure = false;
      }
      if (!isSure) return local.reason === 'not_found' ? nobody('unanswered', handle) : local;
      if (did || !local.found) return local;
      evictCachedQuorId(handle);
      return nobody('not_found', validate(handle).ok ? handle : '');
    },

    publishToGateway,
    /** True if the user chose this handle but the directory says that it belongs to another person. */
    isTaken: (quorId: string): boolean => readLocal(TAKEN_HANDLE_KEY) === normalize(quorId),
  };
}

export type QuorIdService = ReturnType<typeof createQuorIdService>;

declare module '../../foundation/app' {
  interface Services {
    quorIdService: QuorIdService;
  }
}
