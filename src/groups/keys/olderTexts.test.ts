import { expect, test } from 'vitest';
import { BEA, GROUP, ME, message, messagingStore } from '../../messaging/testing/fixtures';
import { parsePayload } from '../../protocol/groups/parseGroupPayload';
import type { GroupDeps } from '../groupServices';
import type { KeySharing } from './keySharing';
import { createTextAnswers } from './olderTexts';
import type { PayloadOutbox } from './payloadOutbox';

test('a member who asks for old texts without end is sent each of them and each reaction once', async () => {
  const reactions = [{ emoji: '👍', dids: [ME] }];
  const rows = [
    message(1, 'of Bea', { reactions }),
    message(2, 'mine', { isSelf: true, takenAt: 2 }),
    message(3, 'of Bea', { reactions }),
  ];
  const store = messagingStore({ conversations: { [GROUP]: rows } });
  const said: string[] = [];
  async function tell(_: unknown, text: string) {
    const payload = parsePayload(text);
    if (payload.kind === 'group_missed') said.push(...payload.texts);
  }
  const answer = createTextAnswers(
    { store, services: { stateSaver: { reread: async () => {} } }, now: () => 10_000_000 } as unknown as GroupDeps,
    {
      payloads: { tell } as unknown as PayloadOutbox,
      sharing: { textsFor: async () => () => true } as unknown as KeySharing,
    },
  );
  for (const taken of [[2], [2, 3], [4], [5]]) await answer(GROUP, BEA, taken);
  expect(said.filter((text) => text.includes('mine'))).toHaveLength(1);
  expect(said.filter((text) => text.includes('👍'))).toHaveLength(2);
});
