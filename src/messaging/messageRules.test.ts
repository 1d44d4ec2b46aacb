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
  ['an own message', 'hi', own, 119_000, 'edit forward recall'],
  ['an own message after two minutes', 'hi', own, 121_000, 'forward'],
  ['an own message that has waited for a connection for ten minutes', 'hi', sending, 600_000, 'edit forward recall'],
  ['an old message that is sent again for a new phone', 'hi', { ...sending, takenAt: T }, 600_000, 'forward'],
  ['another person’s message', 'hi', {}, 0, 'forward'],
  ['an own photo with a timer', encodeRichMessage({ body: photo, expireAt: T + 1 }), own, 0, 'forward recall'],
  ['an own photo while it is uploaded', uploading, own, 0, 'recall'],
  ['an own location', encodeLocationBody({ lat: 1, lon: 2, label: '' }), own, 0, 'forward recall'],
  ['an own message that is too long for an edit', 'x'.repeat(4_001), own, 0, 'forward recall'],
  ['an unsent message', '', { ...own, recalled: true }, 0, ''],
  ['a notice', 'joined', { ...own, isSystem: true }, 0, ''],
])('the menu offers editing, forwarding and unsending only where allowed: %s', (_what, text, more, age, may) => {
  const row = message(T, text, more);
  const allowed = { edit: canEdit(row, T + age), forward: canForward(row), recall: canRecall(row, T + age) };
  expect(
    Object.entries(allowed)
      .flatMap(([name, is]) => (is ? [name] : []))
      .join(' '),
  ).toBe(may);
});
