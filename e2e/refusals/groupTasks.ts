/*
 * Sets up groups through the app's own services and then changes them through the screens.
 * `withGroup` chooses a name, creates the group and opens the sheet on which `act` begins.
 * `groupIn` finds the group again by the name chosen last, so `isDone` reads the store instead of
 * trusting a notice. That shared name ties the three steps together, and only a case that renames
 * or creates a group may replace it.
 */
import type { Page } from 'playwright';
import type { GroupId } from '../../src/foundation/records';
import type { SheetName } from '../../src/foundation/sheets';
import { appIn } from '../appInPage';
import { newName } from './newName';
import { type About, DISK_FULL_TEXT, press, type Tasks } from './task';

/**
 * The callback runs in the page and cannot see `newName`, so the name is passed as an argument.
 * The result is undefined when no group has that name.
 */
const groupIn = async (page: Page) =>
  (await appIn(page)).evaluate(
    ({ store }, name) => store.get().groups.find((group) => group.name === name),
    newName.get(),
  );

/**
 * `isIn` defaults to `isOwner`, since an owner must be a member: `{ isOwner: true }` adds the
 * friend, `{}` leaves the user alone in the group.
 */
type Others = { isOwner?: boolean; isIn?: boolean };

/** Creates a group and opens a sheet about it. The friend is a member if `isIn` is true, and becomes the owner if `isOwner` is true. */
const withGroup = (sheet: SheetName, { isOwner = false, isIn = isOwner }: Others = {}) =>
  async function prepare(page: Page, { friend }: About): Promise<void> {
    await (await appIn(page)).evaluate(
      async ({ store, services: { groupActions } }, { name, friend, sheet, isOwner, isIn }) => {
        const { did } = store.get().contacts.find((contact) => contact.name === friend)!;
        await groupActions.handleCreateGroup(name, isIn ? [did] : []);
        // Creating a group makes it the active chat, and its id is taken from there. This has to
        // come before the transfer and the sheet, which both need the id.
        const groupId = store.get().activeContactDid as GroupId;
        if (isOwner) await groupActions.handleTransferOwnership(groupId, did);
        store.set('openSheets', [{ id: 1, name: sheet, about: { groupId } } as never]);
      },
      { name: newName.choose(), friend: friend.name, sheet, isOwner, isIn },
    );
    await page.getByRole('dialog').first().waitFor();
  };

/** How users create and change groups, as test cases for `refusals.test.ts`. */
export const groupTasks: Tasks = {
  'create a group': {
    // The name is chosen before `act`, which only reads it, so `isDone` looks for exactly what was
    // typed.
    prepare: async () => newName.choose(),
    async act(page, { friend }) {
      await press(page, 'New group');
      const sheet = page.getByRole('dialog', { name: 'New group' });
      await sheet.getByLabel('Group name').fill(newName.get());
      await sheet.getByRole('checkbox', { name: friend.name }).click();
      await press(page, 'Create group');
    },
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    isDone: async (page) => (await groupIn(page)) !== undefined,
  },
  'add a friend to a group': {
    prepare: withGroup('addMembers'),
    async act(page, { friend }) {
      await page.getByRole('dialog').getByRole('checkbox', { name: friend.name }).click();
      await press(page, 'Add');
    },
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    // The group starts without the friend, so two members means the user and the friend.
    isDone: async (page) => (await groupIn(page))?.members.length === 2,
  },
  'make a new invite link': {
    prepare: withGroup('groupLink'),
    act: (page) => press(page, 'Valid for 7 days'),
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    // A link alone is not enough; it must have an expiry, which the choice of 7 days sets.
    isDone: async (page) => Boolean((await groupIn(page))?.link?.expiresAt),
  },
  'rename a group': {
    prepare: withGroup('groupInfo'),
    async act(page) {
      await page.getByRole('button', { name: /^Group name/ }).click();
      await page.getByLabel('Group name').fill(newName.choose());
      await press(page, 'Save');
    },
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    // `act` has chosen a second name, so the group is found only once it bears that one. If it was
    // created as it_a and renamed to it_b, a lookup of it_b fails until the change is in the
    // store.
    isDone: async (page) => (await groupIn(page)) !== undefined,
  },
  'change the photo of a group': {
    prepare: withGroup('groupInfo'),
    async act(page) {
      // The wait starts before the click, as the event could otherwise pass unheard.
      const chooser = page.waitForEvent('filechooser');
      await page.getByRole('button', { name: /Tap to change the group photo/ }).click();
      await (await chooser).setFiles({ name: 'a.png', mimeType: 'image/png', buffer: await page.screenshot() });
    },
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    isDone: async (page) => (await groupIn(page))?.avatarRef !== undefined,
  },
  'leave a group': {
    prepare: withGroup('groupInfo', { isOwner: true }),
    async act(page) {
      await press(page, 'Leave group');
      // The sheet's button has the same name, so the click is limited to the confirmation.
      await page.getByRole('alertdialog').getByRole('button', { name: 'Leave group' }).click();
    },
    done: 'Left the group',
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    // The friend owns this group, so the user leaves as an ordinary member and the group goes from
    // the store.
    isDone: async (page) => (await groupIn(page)) === undefined,
  },
  'dissolve a group': {
    prepare: withGroup('groupInfo', { isIn: true }),
    async act(page) {
      await press(page, 'Dissolve group');
      await page.getByRole('alertdialog').getByRole('button', { name: 'Dissolve group' }).click();
    },
    done: 'Group dissolved',
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    // Unlike a group that was left, a dissolved one stays in the store and is marked as closed. A
    // missing group does not count as done.
    isDone: async (page) => (await groupIn(page))?.isClosed === true,
  },
};
