import { expect, test } from 'vitest';
import type { ChatMessage, Did } from '../../foundation/records';
import { BEA, GROUP_DID, ME, message, messagingStore, person } from '../../messaging/testing/fixtures';
import { parsePayload } from '../../protocol/groups/parseGroupPayload';
import type { GroupDeps } from '../groupServices';
import type { KeySharing } from './keySharing';
import { createMessageAnswers, createMessageResending } from './olderMessages';
import type { PayloadOutbox } from './payloadOutbox';

/** A user who answers members' requests for old messages. Collects what is sent to each member. */
function answering(rows: readonly ChatMessage[]) {
  const store = messagingStore({ conversations: { [GROUP_DID]: rows }, contacts: [person(BEA, 'Bea')] });
  const said = new Map<Did, string[]>();
  async function tell(to: Did, text: string) {
    const payload = parsePayload(text);
    if (payload.kind === 'group_missed') said.set(to, [...(said.get(to) ?? []), ...payload.texts]);
  }
  const services = {
    stateSaver: { reread: async () => {} },
    messageOutbox: { withoutWaitingEdits: async (rows: readonly ChatMessage[]) => rows },
  };
  const deps = { store, services, now: () => 10_000_000 } as unknown as GroupDeps;
  const payloads = { tell } as unknown as PayloadOutbox;
  const sharing = { messagesFor: async () => () => true } as unknown as KeySharing;
  return {
    said,
    answer: createMessageAnswers(deps, { payloads, sharing, sendMissed: createMessageResending(deps, payloads) }),
  };
}

test('a member who keeps asking for old messages is sent each message and each reaction only once', async () => {
  const reactions = [{ emoji: '👍', dids: [ME] }];
  const rows = [
    message(1, 'of Bea', { reactions }),
    message(2, 'mine', { isSelf: true, takenAt: 2 }),
    message(3, 'of Bea', { reactions }),
  ];
  const { said, answer } = answering(rows);
  for (const taken of [[2], [2, 3], [4], [5]]) await answer(GROUP_DID, BEA, taken);
  const texts = said.get(BEA)!;
  expect(texts.filter((text) => text.includes('mine'))).toHaveLength(1);
  expect(texts.filter((text) => text.includes('👍'))).toHaveLength(2);
});

test('hundreds of invented members who ask for old messages get a limited amount, while a friend gets all', async () => {
  const taken = Array.from({ length: 50 }, (_, i) => i + 1);
  const { said, answer } = answering(taken.map((at) => message(at, 'x'.repeat(10_000), { isSelf: true, takenAt: at })));
  for (let i = 0; i < 200; i++) await answer(GROUP_DID, `did:quor:${`${i}`.padStart(32, '0')}` as Did, taken);
  expect([...said.values()].flat().join('').length).toBeLessThan(6_000_000);
  await answer(GROUP_DID, BEA, taken);
  expect(said.get(BEA)).toHaveLength(taken.length);
});
