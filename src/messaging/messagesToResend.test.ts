import { expect, test } from 'vitest';
import { addPayload, renamePayload } from '../protocol/groups/groupPayloads';
import { appendMessages, messagesOf } from './conversations';
import { messagesToResend } from './messagesToResend';
import { systemRow } from './systemRow';
import { BEA, CAL, GROUP_DID, message } from './testing/fixtures';

test('a new group member gets no messages from before they joined, even if the notice of their joining was deleted since', () => {
  const own = (id: number) => message(id, `text ${id}`, { isSelf: true, status: 'sent' });
  const came = systemRow(GROUP_DID, 20, addPayload(GROUP_DID, [CAL], ['Cal'], BEA, 'Bea'));
  const textsFor = (notices: number) => {
    const renamed = Array.from({ length: notices }, (_, i) =>
      systemRow(GROUP_DID, 40 + i, renamePayload(GROUP_DID, `Lab ${i}`, BEA, 'Bea')),
    );
    const all = appendMessages({}, GROUP_DID, [own(10), came, own(30), ...renamed, own(9_000)]);
    return messagesToResend(messagesOf(all, GROUP_DID), [[1, 10_000]], CAL).map(({ id }) => id);
  };
  expect(textsFor(10)).toEqual([30, 9_000]);
  expect(textsFor(1_000)).toEqual([9_000]);
});

test('a message that a friend’s other device has received is not sent again', () => {
  const row = message(20, 'hi', { isSelf: true, status: 'delivered' });
  expect(messagesToResend([row], [[10, 30]])).toEqual([]);
});
