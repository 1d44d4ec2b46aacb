import { expect, test } from 'vitest';
import type { ChatMessage } from '../../foundation/records';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { BEA, CAL, ME, message, T } from '../testing/fixtures';
import { joinThread } from './storedConversations';

/** One row, with who reacted by what. */
const row = (reactions: Record<string, string>, more: Partial<ChatMessage> = {}): ChatMessage[] => [
  {
    ...message(1, 'text'),
    reactions: Object.entries(reactions).map(([did, emoji]) => ({ emoji, dids: [did] })),
    ...more,
  },
];
const reactionsIn = (thread: readonly ChatMessage[] = []) =>
  Object.fromEntries(thread.flatMap(({ reactions = [] }) => reactions).flatMap((r) => r.dids.map((d) => [d, r.emoji])));

test('what people did to one message in several tabs at the same moment is joined person by person', () => {
  const join = (before: Record<string, string> | undefined, theirs: object, mine: object) =>
    reactionsIn(joinThread(before && row(before), row({ ...theirs }), row({ ...mine })));
  expect(join({}, { [BEA]: '👍' }, { [ME]: '❤️' })).toEqual({ [BEA]: '👍', [ME]: '❤️' });
  expect(join(undefined, { [BEA]: '👍' }, { [ME]: '❤️' })).toEqual({ [BEA]: '👍', [ME]: '❤️' });
  expect(join({ [BEA]: '👍', [ME]: '👍' }, { [ME]: '👍' }, { [BEA]: '👍', [ME]: '❤️' })).toEqual({ [ME]: '❤️' });
  expect(join({ [BEA]: '👍', [ME]: '👍' }, { [BEA]: '😂', [ME]: '👍' }, { [BEA]: '👍' })).toEqual({ [BEA]: '😂' });

  const read = joinThread(row({}), row({}, { readByDids: [BEA] }), row({}, { readByDids: [CAL] }));
  expect(read?.[0]?.readByDids?.toSorted()).toEqual([BEA, CAL].toSorted());
  expect(reactionsIn(joinThread(row({}), row({}, { recalled: true }), row({ [ME]: '❤️' })))).toEqual({});
});

test('a photo that one tab has sent stands once, and is not on its way any more, whatever another tab still shows', () => {
  const photo = (body: object, more: Partial<ChatMessage> = {}) => [
    message(T, encodeRichMessage({ id: T, body: JSON.stringify({ name: 'tea.png', mime: 'image/png', ...body }) }), {
      isSelf: true,
      ...more,
    }),
  ];
  const waiting = (size: number) => photo({ type: 'pending_media_v1', id: T, size, state: 'queued' });
  const sent = photo({ type: 'media_v1', cid: 'c', key: 'k', iv: 'i', size: 5 }, { expireAt: T + 9 });
  for (const before of [undefined, waiting(9)])
    for (const [theirs, mine] of [
      [sent, waiting(5)],
      [waiting(5), sent],
    ])
      expect(joinThread(before, theirs, mine)).toEqual(sent);
});
