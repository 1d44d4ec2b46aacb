import type { Page } from 'playwright';
import { appIn } from '../appInPage';
import { NO_ROOM, press, type Tasks } from './task';

const STRANGER = 'cal_m';

const requestsIn = async (page: Page) =>
  (await appIn(page)).evaluate(({ store }) => store.get().friendReqs.map(({ direction }) => direction));

/** There is no other request than one from the stranger, or to them, where `direction` says so. */
const withRequest = (direction?: 'in' | 'out') =>
  async function prepare(page: Page): Promise<void> {
    await (await appIn(page)).evaluate(
      async ({ store, services }, [name, direction]) => {
        const { myIdentity, myQuorId } = store.get();
        const { did } = await services.quorIdService.findUserRemote(name, myIdentity!.did, myQuorId);
        store.set('contacts', (all) => all.filter((contact) => contact.did !== did));
        const about = { did, name, avatarEmoji: '🙂', status: 'pending', ts: Date.now() } as const;
        store.set('friendReqs', direction ? [{ ...about, direction }] : []);
        await services.stateSaver.save();
        if (direction) store.set('openSheets', [{ id: 1, name: 'friendRequests', about: {} } as never]);
      },
      [STRANGER, direction] as const,
    );
    if (direction) await page.getByRole('dialog', { name: 'New friends' }).waitFor();
  };

/** How somebody becomes a friend, or does not. */
export const requestTasks: Tasks = {
  'ask somebody to be a friend': {
    prepare: withRequest(),
    async act(page) {
      await press(page, 'Add Friend');
      await page.getByLabel('Enter QuorID').fill(STRANGER);
      await press(page, 'Send request');
    },
    done: 'Friend request sent',
    without: 'settings',
    refusal: NO_ROOM,
    isDone: async (page) => (await requestsIn(page)).includes('out'),
  },
  'accept a friend': {
    prepare: withRequest('in'),
    act: (page) => press(page, 'Accept'),
    done: 'Accepted — you can chat now',
    without: 'disk',
    refusal: NO_ROOM,
    isDone: async (page) =>
      (await appIn(page)).evaluate(
        ({ store }, name) => store.get().contacts.some((one) => one.name === name && !one.unconfirmed),
        STRANGER,
      ),
  },
  'decline a friend': {
    prepare: withRequest('in'),
    act: (page) => press(page, 'Decline'),
    without: 'settings',
    refusal: NO_ROOM,
    isDone: async (page) => !(await requestsIn(page)).length,
  },
  'withdraw a request': {
    prepare: withRequest('out'),
    act: (page) => press(page, 'Withdraw'),
    without: 'settings',
    refusal: NO_ROOM,
    isDone: async (page) => !(await requestsIn(page)).length,
  },
};
