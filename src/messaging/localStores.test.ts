/*
 * Checks two stores that keep their data in localStorage: a cache of key bundles, which drops
 * entries by age and by number, and the user's own profile. The page is stubbed anew before each
 * test, but steps within a test build on what earlier steps have stored.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../foundation/testing/stubPage';
import { createPeerBundleCache, PEER_BUNDLE_CACHE_KEY } from './peerBundleCache';
import { needsProfileSetup, PROFILE_KEY, ProfileStore } from './profileStore';
import { BEA, CAL, T } from './testing/fixtures';

beforeEach(() => stubPage());
afterEach(() => void vi.unstubAllGlobals());

test('key bundles are kept for ten minutes, the forty that came last', () => {
  let time = T;
  const cache = createPeerBundleCache({ now: () => time });
  const bundle = { identity_key: 'x' };
  cache.put(BEA.toUpperCase(), bundle);
  cache.put('', bundle);
  cache.put(CAL, null as never);
  expect([cache.get(BEA), cache.get(CAL)]).toEqual([bundle, null]);
  time += 600_000;
  expect(cache.get(BEA)).toEqual(bundle);
  // At exactly 600,000 ms the bundle was still returned. One millisecond more makes it too old.
  time++;
  expect(cache.get(BEA)).toBeNull();
  // The expired entry is gone from storage too, and neither the empty address nor the null bundle
  // has left an entry.
  expect(localStorage.getItem(PEER_BUNDLE_CACHE_KEY)).toBe('{}');

  // These are 41 bundles for forty places, so number 0 is dropped while 1 and 40 stay.
  for (let i = 0; i < 41; i++) cache.put(`did:quor:${i}`, bundle);
  expect([0, 1, 40].map((i) => cache.get(`did:quor:${i}`) !== null)).toEqual([false, true, true]);
  cache.remove('did:quor:1');
  expect(cache.get('did:quor:1')).toBeNull();
  localStorage.setItem(PEER_BUNDLE_CACHE_KEY, `{"${BEA}":5,"x":{"bundle":{}}}`);
  expect(cache.get(BEA)).toBeNull();
  cache.clear();
  expect(localStorage.length).toBe(0);
});

test('the own profile is read field by field, and a default name asks for a better one', () => {
  const avatarRef = { type: 'media_v1', cid: 'c', mime: 'image/jpeg', size: 1, name: 'a', key: 'k', iv: 'i' } as const;
  const cases: [stored: string, profile: object, asks: boolean][] = [
    ['', { avatarEmoji: '🙂' }, true],
    ['{', { avatarEmoji: '🙂' }, true],
    ['{"nickname":"  ","avatarEmoji":""}', { avatarEmoji: '🙂' }, true],
    ['{"nickname":"QuorUser-ab12"}', { avatarEmoji: '🙂', nickname: 'QuorUser-ab12' }, true],
    [JSON.stringify({ nickname: ' Bea ', avatarRef }), { avatarEmoji: '🙂', nickname: 'Bea', avatarRef }, false],
    [JSON.stringify({ avatarEmoji: '🐝', avatarRef: { ...avatarRef, key: '' } }), { avatarEmoji: '🐝' }, true],
  ];
  for (const [stored, profile, asks] of cases) {
    localStorage.setItem(PROFILE_KEY, stored);
    expect(ProfileStore.load(), stored).toEqual(profile);
    expect(needsProfileSetup('QuorUser'), stored).toBe(asks);
  }
  // The last case is still stored and has no nickname, so the answer depends on the name passed
  // in: 'QuorUser' asks for a better one, 'Bea' does not.
  expect(needsProfileSetup('Bea')).toBe(false);
  ProfileStore.clear();
  expect(localStorage.getItem(PROFILE_KEY)).toBeNull();
});
