/*
 * Checks which entries the chat menu offers for each kind of conversation, and that a click on
 * each of them has an effect. A row of `cases` holds a contact, the state that matters for it, and
 * the expected entries in order. For each entry, the test opens the menu on a new store, compares
 * the whole list, clicks that entry and waits for a sign that something happened. `clear` then
 * takes the page down, so that the next click starts from a newly opened menu.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AppContext, type AppState } from '../../foundation/app';
import { LocaleProvider } from '../../foundation/LocaleProvider';
import type { Contact, Did, GroupRecord } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { setLocale } from '../../foundation/translate';
import { createLiveThread } from '../../thread/testing/LiveThread';
import { BEA, CAL, GROUP_DID, ME } from '../../thread/testing/ThreadFixture';
import { OverlayRoot } from '../../ui';
import { SheetHost } from '../SheetHost';

let root: Root | undefined;
beforeEach(() => {
  setLocale('en');
  localStorage.clear();
});
/**
 * React has to unmount before the body is emptied, because it removes its own nodes. After the
 * last entry this runs a second time from `afterEach`, where unmounting again does nothing.
 */
const clear = () => {
  root?.unmount();
  document.body.replaceChildren();
};
afterEach(clear);

/**
 * `more` is spread last, so it replaces the defaults: the group that has removed the user passes
 * its own `members` and `bannedDids`.
 */
const group = (createdBy: Did, more: Partial<GroupRecord> = {}) => ({
  ...{ id: GROUP_DID, name: 'Hikers', members: [ME, BEA, CAL], createdBy, createdAt: 0, bannedDids: [] },
  ...{ protocolVersion: 1, epoch: 1, muteAll: false, ...more },
});
const hikers = { did: GROUP_DID, name: 'Hikers', isGroup: true, memberDids: [ME, BEA, CAL] };
const CHANNEL_DID = 'did:quor:channel:1_notes';

/**
 * Runs of entries that follow each other in several menus. Pin and Mute are not part of this one,
 * because other entries come before them in the menu of a person.
 */
const finding = ['Open chat', 'Media & Files', 'Search this chat'];
const marks = [...finding, 'Pin', 'Mute'];
const keeping = ['Mark as unread', 'Archive', 'Clear chat history'];
/**
 * Neighbouring rows differ in little, which shows what an entry depends on. `unconfirmed` adds
 * 'Add friend' for a stranger, but not for a person who is also in `blockedPeers`. With the same
 * contact, a group created by `ME` instead of `BEA` gains 'Disappearing messages' and 'Dissolve
 * group'.
 */
const cases: [kind: string, contact: Contact, state: Partial<AppState>, entries: string[]][] = [
  [
    'a friend',
    { did: BEA, name: 'Bea' },
    {},
    [
      ...[...finding, 'Verify safety number', 'Pin', 'Mute', 'Disappearing messages', 'Block'],
      ...[...keeping, 'Set remark', 'Delete chat (this device)'],
    ],
  ],
  [
    'a stranger',
    { did: BEA, name: 'Bea', unconfirmed: true },
    {},
    [
      ...[...finding, 'Add friend', 'Verify safety number', 'Pin', 'Mute', 'Disappearing messages', 'Block'],
      ...[...keeping, 'Set remark', 'Delete chat (this device)'],
    ],
  ],
  [
    'a blocked person',
    { did: BEA, name: 'Bea', unconfirmed: true },
    { blockedPeers: [{ did: BEA, name: 'Bea' }] },
    [
      ...[...finding, 'Verify safety number', 'Pin', 'Mute', 'Disappearing messages', 'Unblock'],
      ...[...keeping, 'Set remark', 'Delete chat (this device)'],
    ],
  ],
  [
    'a group that another person created',
    hikers,
    { groups: [group(BEA)] },
    [...marks, 'Add members', 'Group info', ...keeping, 'Leave group', 'Delete chat (this device)'],
  ],
  [
    'a group that the user created',
    hikers,
    { groups: [group(ME)] },
    [
      ...[...marks, 'Disappearing messages', 'Add members', 'Group info', ...keeping],
      ...['Leave group', 'Dissolve group', 'Delete chat (this device)'],
    ],
  ],
  [
    'a group that has removed the user',
    { ...hikers, removedFromGroup: true },
    { groups: [group(BEA, { members: [BEA, CAL], bannedDids: [ME] })] },
    [...marks, 'Group info', ...keeping, 'Delete chat (this device)'],
  ],
  [
    "the user's own notes",
    { did: CHANNEL_DID, name: 'Notes', isChannel: true, channelCreatorDid: ME },
    {},
    [...marks, 'Disappearing messages', ...keeping, 'Set remark', 'Delete chat (this device)'],
  ],
];

test.each(cases)(
  'the menu of a conversation has only entries that fit this kind of conversation, and each of them does something: %s',
  async (...row) => {
    const [, contact, state, entries] = row;
    // Each entry needs a menu of its own, because a click may close the menu or change the state
    // that the list depends on.
    for (const entry of entries) {
      root = createRoot(document.body.appendChild(document.createElement('div')));
      const thread = createLiveThread({ contacts: [contact], conversations: {}, ...state });
      const { store } = thread;
      openSheet(store, 'chatMenu', { did: contact.did });
      root.render(
        <LocaleProvider>
          <AppContext value={thread}>
            <OverlayRoot overlays={thread.services.overlays}>
              <SheetHost />
            </OverlayRoot>
          </AppContext>
        </LocaleProvider>,
      );
      const menu = page.getByRole('dialog', { name: contact.name });
      await expect.element(menu.getByRole('button', { name: entry, exact: true })).toBeVisible();
      const offered = menu.getByRole('button').elements();
      // Leaves out the Close button and buttons without text. The comparison also fails on an
      // extra entry or a different order.
      expect(offered.map((one) => one.textContent).filter((text) => text && text !== 'Close')).toEqual(entries);

      // `openSheets` is compared separately: it changes even if a click merely closes the menu,
      // and that must not count as an effect.
      const { openSheets: _, ...before } = store.get();
      await userEvent.click(menu.getByRole('button', { name: entry, exact: true }));
      // An entry has done something if another field of the state holds a new value, if a dialog
      // asks the user to confirm, or if a sheet other than the menu is open.
      const isDone = () => {
        const { openSheets, ...now } = store.get();
        const isChanged = Object.entries(now).some(([name, value]) => value !== before[name as keyof typeof before]);
        const asks = page.getByRole('alertdialog').elements().length > 0;
        return isChanged || asks || openSheets.some(({ name }) => name !== 'chatMenu');
      };
      // The title of the test names only the kind of conversation, so the message tells which
      // entry failed.
      await expect.poll(isDone, { message: entry }).toBe(true);
      clear();
    }
  },
);
