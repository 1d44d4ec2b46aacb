/*
 * Checks that simultaneous loads of one photo share a single request, and that a failed load is
 * not remembered.
 */
import { expect, test } from 'vitest';
import type { MediaDescriptor } from '../foundation/records';
import { createAvatarPhotos } from './avatarPhotos';

const photo: MediaDescriptor = { type: 'media_v1', cid: 'c', mime: 'image/jpeg', size: 1, name: '', key: 'k', iv: 'i' };

test('a photo shown in many places is loaded once, and again after a failure', async () => {
  const answers = [Promise.reject(new Error('offline')), Promise.resolve('data:1')];
  let loads = 0;
  const photos = createAvatarPhotos({ load: () => answers[loads++]! });

  // The copy has the same content but is another object, so one load for both shows that photos
  // are compared by content.
  await Promise.all([photos.load(photo), photos.load({ ...photo })]);
  expect([loads, photos.addressOf(photo)]).toEqual([1, null]);

  await Promise.all([photos.load(photo), photos.load({ ...photo })]);
  expect([loads, photos.addressOf({ ...photo })]).toEqual([2, 'data:1']);
});
