import { expect, test } from 'vitest';
import type { ChatMessage } from '../../foundation/records';
import { serializeMediaDescriptor } from '../../protocol/media';
import { applyControl } from '../controlKinds';
import { sweepExpired } from '../overdue';
import { BEA, CAL, message, messagingStore, T } from '../testing/fixtures';
import { createMediaFiles } from './mediaFiles';

const photo = (id: number, cid: string, more: Partial<ChatMessage> = {}) =>
  message(
    id,
    serializeMediaDescriptor({ type: 'media_v1', cid, mime: 'image/jpeg', size: 1, name: '', key: 'k', iv: 'i' }),
    more,
  );

test('a photo that has disappeared or was unsent leaves the device, unless another message still speaks of it', () => {
  const removed: string[] = [];
  const store = messagingStore({
    conversations: {
      [BEA]: [
        photo(T, 'brief', { expireAt: T + 9 }),
        photo(T + 1, 'forwarded', { expireAt: T + 9 }),
        photo(T + 2, 'unsent'),
        photo(T + 3, 'kept'),
      ],
      [CAL]: [photo(T + 4, 'forwarded')],
    },
  });
  const mediaCache = {
    remove: async (...media: { cid: string }[]) => void removed.push(...media.map(({ cid }) => cid)),
  };
  const mediaFiles = createMediaFiles({ store, services: { mediaCache } as never });
  // By the word of this device alone it only leaves the screen.
  for (const isKnown of [false, true]) {
    expect(removed).toEqual([]);
    void mediaFiles.forget(sweepExpired(store, T + 10, isKnown));
  }
  expect(removed).toEqual(['brief']);

  const source = { threadDid: BEA, isSelf: false, rowId: T + 20 };
  const services = { mediaFiles, incoming: { unsent: () => {} } } as never;
  const recall = { kind: 'recall', msgId: T + 2 } as const;
  // Nobody else can unsend it.
  for (const actorDid of [CAL, BEA]) applyControl(recall, { ...source, actorDid }, { store, services });
  expect(removed).toEqual(['brief', 'unsent']);
});
