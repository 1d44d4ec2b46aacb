import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { needsProfileSetup, PROFILE_KEY, ProfileStore } from './profileStore';

beforeEach(() => stubPage());
afterEach(() => void vi.unstubAllGlobals());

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
  expect(needsProfileSetup('Bea')).toBe(false);
  ProfileStore.clear();
  expect(localStorage.getItem(PROFILE_KEY)).toBeNull();
});
