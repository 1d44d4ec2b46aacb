import { expect, test } from 'vitest';
import type { ChatMessage } from '../foundation/records';
import { encodeRichMessage } from '../protocol/messageEnvelope';
import { encodeLocationBody } from '../protocol/structuredBody';
import { canEdit, canForward, canRecall } from './messageRules';
import { message, T } from './testing/fixtures';

const own = { isSelf: true };
const sending = { ...own, status: 'sending' } as const;
const photo = JSON.stringify({
  type: 'media_v1',
  cid: 'c',
  key: 'a'.repeat(64),
  iv: 'b'.repeat(24),
  mime: 'image/png',
  name: 'a.png',
  size: 1,
});
const uploading = JSON.stringify({
  type: 'pending_media_v1',
  id: 1,
  state: 'queued',
  mime: 'image/png',
  name: 'a',
  size: 1,
});

test.each<[what: string, text: string, more: Partial<ChatMessage>, age: number, may: string]>([
  ['own text', 'hi', own, 119_000, 'edit forward recall'],
  ['own text, later', 'hi', own, 121_000, 'forward'],
  ['own text that has waited for a connection since then', 'hi', sending, 600_000, 'edit forward recall'],
  ['own text that leaves again for a new phone, later', 'hi', { ...sending, takenAt: T }, 600_000, 'forward'],
  ['the peer’s text', 'hi', {}, 0, 'forward'],
  ['own photo with a timer', encodeRichMessage({ body: photo, expireAt: T + 1 }), own, 0, 'forward recall'],
  ['own photo on its way', uploading, own, 0, 'recall'],
  ['own place', encodeLocationBody({ lat: 1, lon: 2, label: '' }), own, 0, 'forward recall'],
  ['own text that no edit can carry', 'x'.repeat(4_001), own, 0, 'forward recall'],
  ['an unsent one', '', { ...own, recalled: true }, 0, ''],
  ['a notice', 'joined', { ...own, isSystem: true }, 0, ''],
])('%s', (_what, text, more, age, may) => {
  const row = message(T, text, more);
  const allowed = { edit: canEdit(row, T + age), forward: canForward(row), recall: canRecall(row, T + age) };
  expect(
    Object.entries(allowed)
      .flatMap(([name, is]) => (is ? [name] : []))
      .join(' '),
  ).toBe(may);
});
