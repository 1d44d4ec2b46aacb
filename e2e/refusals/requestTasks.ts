/*
 * `beginWith` puts the user into a known relation with one test stranger, by writing directly to
 * the store and saving it. The tasks then press the buttons that a user would press, and `isDone`
 * looks at the friend requests, contacts or blocked people in the store. Because the preparation
 * replaces old requests and blocks, these checks can be as simple as "the list is empty" or "the
 * list is not empty".
 */
import type { Page } from 'playwright';
import { appIn } from '../appInPage';
import { inMenuOf } from '../steps';
import { DISK_FULL_TEXT, press, type Tasks } from './task';

const USER_NAME_OF_TEST_STRANGER = 'cal_m';

/**
 * Only the directions are returned, such as `['out']`, because the preparation leaves at most one
 * request.
 */
const requestsIn = async (page: Page) =>
  (await appIn(page)).evaluate(({ store }) => store.get().friendReqs.map(({ direction }) => direction));

/** Prepares how the user and a stranger know each other: not at all, by a friend request in either direction, or as friends. */
const beginWith = (what: 'nothing' | 'in' | 'out' | 'friendship') =>
  async function prepare(page: Page): Promise<void> {
    await (await appIn(page)).evaluate(
      async ({ store, services }, [name, what]) => {
        const { myIdentity, myQuorId } = store.get();
        // The stranger's `did` is looked up while the test runs, so the contact, the request and
        // the filter below all refer to the same account.
        const { did } = await services.quorIdService.findUserRemote(name, myIdentity!.did, myQuorId);
        const [who, asked] = [{ did, name, avatarEmoji: '🙂' }, { status: 'pending', ts: Date.now() } as const];
        const isAsked = what === 'in' || what === 'out';
        // 'block a friend' counts any blocked person as success, so a block from an earlier task
        // has to go.
        store.set('blockedPeers', []);
        store.set('friendReqs', isAsked ? [{ ...who, ...asked, direction: what }] : []);
        // An old entry with the same `did` is removed first. 'friendship' therefore never creates
        // a duplicate, and the other three cases end without this contact.
        store.set('contacts', (all) => [
          ...all.filter((contact) => contact.did !== did),
          ...(what === 'friendship' ? [who] : []),
        ]);
        // `isDone` is also consulted after a reload, so the prepared lists must be saved and not
        // only be in memory.
        await services.stateSaver.save();
        // The tasks that answer or withdraw a request press their button at once, without opening
        // the list of requests themselves.
        if (isAsked) store.set('openSheets', [{ id: 1, name: 'friendRequests', about: {} } as never]);
      },
      [USER_NAME_OF_TEST_STRANGER, what] as const,
    );
  };

/** How users add and remove friends, as test cases for `refusals.test.ts`. */
export const requestTasks: Tasks = {
  'send a friend request': {
    prepare: beginWith('nothing'),
    async act(page) {
      await press(page, 'Add Friend');
      await page.getByLabel('Enter QuorID').fill(USER_NAME_OF_TEST_STRANGER);
      await press(page, 'Send request');
    },
    done: 'Friend request sent',
    without: 'settings',
    refusal: DISK_FULL_TEXT,
    // The preparation has emptied the list, so an outgoing request can only come from this action.
    isDone: async (page) => (await requestsIn(page)).includes('out'),
  },
  'accept a friend request': {
    prepare: beginWith('in'),
    act: (page) => press(page, 'Accept'),
    done: 'Accepted — you can chat now',
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    // The contact alone is not enough: while it is marked `unconfirmed`, the friendship does not
    // count as accepted.
    isDone: async (page) =>
      (await appIn(page)).evaluate(
        ({ store }, name) => store.get().contacts.some((one) => one.name === name && !one.unconfirmed),
        USER_NAME_OF_TEST_STRANGER,
      ),
  },
  'decline a friend request': {
    prepare: beginWith('in'),
    act: (page) => press(page, 'Decline'),
    without: 'settings',
    refusal: DISK_FULL_TEXT,
    isDone: async (page) => !(await requestsIn(page)).length,
  },
  'withdraw a friend request': {
    prepare: beginWith('out'),
    act: (page) => press(page, 'Withdraw'),
    without: 'settings',
    refusal: DISK_FULL_TEXT,
    isDone: async (page) => !(await requestsIn(page)).length,
  },
  'block a friend': {
    prepare: beginWith('friendship'),
    async act(page) {
      await inMenuOf(page, USER_NAME_OF_TEST_STRANGER, 'Block');
      // The menu entry only opens a question. The search is limited to that dialog because its
      // button has the same label as the menu entry.
      await page.getByRole('alertdialog').getByRole('button', { name: 'Block' }).click();
    },
    done: 'Blocked',
    without: 'settings',
    refusal: DISK_FULL_TEXT,
    isDone: async (page) => (await appIn(page)).evaluate(({ store }) => store.get().blockedPeers.length > 0),
  },
};
