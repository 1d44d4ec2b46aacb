import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { joinOwnProfile, needsProfileSetup, PROFILE_KEY, ProfileStore } from './profileStore';

beforeEach(() => stubPage());
afterEach(() => void vi.unstubAllGlobals());

test('invalid fields of the stored profile are ignored, and a user with a default name is asked for a better one', () => {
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

test('a new name from one device and a new photo from another are both kept', () => {
  const photo = (cid: string) =>
    ({ type: 'media_v1', cid, mime: 'image/jpeg', size: 1, name: 'a', key: 'k', iv: 'i' }) as const;
  const renamed = { nickname: 'Bea Miller', namedAt: 3, avatarRef: photo('old'), picturedAt: 1 };
  const pictured = { nickname: 'Bea', namedAt: 1, avatarRef: photo('new'), picturedAt: 2 };
  const both = { nickname: 'Bea Miller', namedAt: 3, avatarRef: photo('new'), picturedAt: 2 };
  expect([joinOwnProfile(renamed, pictured), joinOwnProfile(pictured, renamed)]).toEqual([both, both]);
});
