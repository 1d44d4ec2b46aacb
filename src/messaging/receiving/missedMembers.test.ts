import { expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { GroupRecord } from '../../foundation/records';
import { noteArrived, receiptKey } from '../messageGaps';
import { BEA, GROUP_DID, messagingStore, T } from '../testing/fixtures';
import { createMissedMembers } from './missedMembers';

const DAY = 86_400_000;

test.each([
  [1, { [GROUP_DID]: BEA }],
  [8, {}],
])(
  'a group’s chat says whose messages are missing, but only for a week: after %i days, it names %o',
  (days, missed) => {
    vi.useFakeTimers({ now: T + days * DAY });
    stubPage();
    const store = messagingStore({ groups: [{ id: GROUP_DID, members: [BEA] } as unknown as GroupRecord] });
    noteArrived(receiptKey(BEA, GROUP_DID), T + 1, T, () => [[T - 1, T]]);
    createMissedMembers({ store, now: Date.now })();
    vi.advanceTimersByTime(10_000);
    expect(store.get().missedMembers).toEqual(missed);
    vi.useRealTimers();
    vi.unstubAllGlobals();
  },
);
