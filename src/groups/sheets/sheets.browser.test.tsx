/** Tests the sheets of groups with the app's real state and screens. The actions that the sheets call are only recorded. */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Did, GroupRecord } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { setLocale } from '../../foundation/translate';
import { createLiveThread, LiveThreadScreen } from '../../thread/testing/LiveThread';
import { BEA, CAL, GROUP_DID, ME, message } from '../../thread/testing/ThreadFixture';
import { accessibilityFaults } from '../../ui/testing/accessibilityFaults';

/**
 * Made anew for each test. start() renders the app into it.
 */
let root: Root;
beforeEach(() => {
  // The tests find elements by their English labels, so the language must be fixed before anything
  // is rendered.
  setLocale('en');
  localStorage.clear();
  const element = document.createElement('div');
  element.id = 'root';
  root = createRoot(document.body.appendChild(element));
});
afterEach(() => {
  // Unmount before the page is emptied, so that React cleans up its effects while its nodes still
  // exist.
  root.unmount();
  document.body.replaceChildren();
});

/**
 * Dee is a member but not a contact. Her name comes only from `nicknames`, which is why the tests
 * look for "~Dee".
 */
const DEE = `did:quor:${'d5'.repeat(16)}`;
const OTHER_GROUP_ID: Did = `did:quor:group:${'e6'.repeat(8)}`;
/**
 * The user owns this group by default. Tests that need fewer rights pass another `createdBy` to
 * start().
 */
const lab = {
  id: GROUP_DID,
  name: 'Lab',
  members: [ME, BEA, CAL, DEE],
  createdBy: ME,
  createdAt: 1,
  bannedDids: [],
  protocolVersion: 1,
  epoch: 1,
  muteAll: false,
} satisfies GroupRecord;

/**
 * Opens the app with a group. Actions that change a group are only recorded in `calls`, and succeed. To replace the next one, add a
 * function to `answers`.
 */
function start(record: Partial<GroupRecord> = {}) {
  const group = { ...lab, ...record };
  // Only Bea and Cal are friends who can be picked. The groups, the channel and the unconfirmed
  // stranger are here so that a picker which fails to filter them out would show too many
  // checkboxes.
  const live = createLiveThread({
    contacts: [
      { did: BEA, name: 'Bea' },
      { did: CAL, name: 'Cal' },
      { did: GROUP_DID, name: 'Lab', isGroup: true, memberDids: group.members },
      { did: OTHER_GROUP_ID, name: 'Club', isGroup: true, memberDids: [ME, BEA] },
      { did: `did:quor:channel:${'f7'.repeat(8)}`, name: 'News', isChannel: true },
      { did: `did:quor:${'a8'.repeat(16)}`, name: 'Stranger', unconfirmed: true },
    ],
    groups: [group, { ...lab, id: OTHER_GROUP_ID, name: 'Club', members: [ME, BEA] }],
    nicknames: { [DEE]: 'Dee' },
  });
  const { store, services } = live;
  const calls: unknown[][] = [];
  const answers: (() => Promise<unknown>)[] = [];
  const record_ =
    (name: string) =>
    async (...args: unknown[]) => {
      // The call is noted before its answer runs, so actions that fail are in `calls` too. Answers
      // are used up in order, one for each call. When none is left, the result is undefined, which
      // counts as success.
      calls.push([name, ...args]);
      return answers.shift()?.();
    };
  // Only these actions are replaced. A test that triggers another one must add its name here if
  // the call is to be recorded.
  const names = ['handleCreateGroup', 'handleRenameGroup', 'handleSetGroupAdmins', 'handleKickMember', 'dissolveGroup'];
  Object.assign(services.groupActions, Object.fromEntries(names.map((name) => [name, record_(name)])));
  services.groupKeys.pendingKeys = async () => 0;
  // Only Bea has added people. Removing her therefore opens the sheet with a choice, while
  // removing Cal calls the action at once.
  services.groupLogs.addedBy = (_, did) => (did === BEA ? [CAL, DEE] : []);
  root.render(<LiveThreadScreen thread={live} />);
  // Puts a new object in place of the group, as an update from other members would, and leaves the
  // other group as it is.
  const change = (fields: Partial<GroupRecord>) =>
    store.set('groups', (all) => all.map((one) => (one.id === GROUP_DID ? { ...one, ...fields } : one)));
  return { store, services, calls, answers, change };
}

/**
 * Searches the whole page, whereas `info` is limited to one dialog. If two open sheets have a
 * button with the same name, search within the sheet instead.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const info = page.getByRole('dialog', { name: 'Group info' });

test('a typed group name stays in its field if others change the group or the name is refused, and the Enter key that completes a Chinese word does not save it', async () => {
  const { store, calls, answers, change } = start({ createdBy: BEA });
  openSheet(store, 'groupInfo', { groupId: GROUP_DID });
  await info.getByRole('button', { name: /^Group name/ }).click();
  const field = info.getByRole('textbox', { name: 'Group name' });
  await field.fill('Mine');
  // The name and the announcement change together. Once the new announcement is visible, the sheet
  // has surely rendered the change, so the check of the field after it is not made too early.
  change({ name: 'Lab 2', notice: { text: 'At six', updatedAt: 5, updatedBy: BEA } });
  await expect.element(info.getByText('At six')).toBeVisible();
  await expect.element(field).toHaveValue('Mine');

  // The event is built by hand because `isComposing` must be true, which marks an Enter key that
  // belongs to an input method.
  field.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true }));
  expect(calls).toEqual([]);
  // Added only now, so that it answers the real Enter key below. Had the composing one made a
  // call, the check above would have failed already.
  answers.push(async () => {
    throw new ErrorForUser('groupErr.notAdmin');
  });
  await userEvent.keyboard('{Enter}');
  await expect.element(info.getByRole('alert')).toHaveTextContent('Only group owner or admins can perform this action');
  await expect.element(field).toHaveValue('Mine');
  // The Escape key closes only the text field, not the sheet.
  await userEvent.keyboard('{Escape}');
  await expect.element(info.getByRole('button', { name: /^Group name/ })).toHaveFocus();
  // One call in total: neither the composing Enter key nor Escape saved anything.
  expect(calls).toEqual([['handleRenameGroup', GROUP_DID, 'Mine']]);
});

test('if the user leaves a conversation, its open sheet closes; when they return, the sheet opens again with what they typed into it', async () => {
  const { store, services, answers } = start();
  const { openThread } = services.threads;
  const nothing = () => expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  openThread(GROUP_DID);
  openSheet(store, 'groupInfo', { groupId: GROUP_DID });
  await expect.element(info).toBeVisible();
  openThread(OTHER_GROUP_ID);
  await nothing();
  openThread(GROUP_DID);
  openSheet(store, 'newGroup', {});
  const sheet = page.getByRole('dialog', { name: 'New group' });
  await sheet.getByRole('textbox', { name: 'Group name' }).fill('Trip');
  openThread(OTHER_GROUP_ID);
  await nothing();
  openThread(GROUP_DID);
  await expect.element(sheet.getByRole('textbox', { name: 'Group name' })).toHaveValue('Trip');
  await sheet.getByRole('checkbox', { name: /^Cal/ }).click();
  // When the group is created, its chat opens, and the sheet closes.
  answers.push(async () => openThread(OTHER_GROUP_ID));
  // The prepared answer switches the chat while the action is still running, so the sheet has to
  // close although its conversation is no longer the open one.
  await sheet.getByRole('button', { name: 'Create group' }).click();
  // Looks at the store and not only at the screen, so a sheet that is merely hidden would fail
  // here.
  await expect.poll(() => store.get().openSheets).toEqual([]);
});

test("the sheet with a group's announcement closes when the announcement is removed, and stays closed when there is a new one", async () => {
  const notice = { text: 'At six', updatedAt: 5, updatedBy: BEA };
  const { store, change } = start({ notice });
  openSheet(store, 'groupNotice', { groupId: GROUP_DID });
  await expect.element(page.getByRole('dialog', { name: 'Announcement' })).toBeVisible();
  change({ notice: undefined });
  // Wait for the sheet to leave the store before the next announcement comes. If both changes came
  // at once, the sheet might never be rendered without an announcement, and would have no reason
  // to close.
  await expect.poll(() => store.get().openSheets).toEqual([]);
  change({ notice: { ...notice, text: 'At seven' } });
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('the open group sheet offers to manage exactly those members whom the user may manage now, and only leaving if the app is too old', async () => {
  const { store, change } = start({ createdBy: BEA });
  openSheet(store, 'groupInfo', { groupId: GROUP_DID });
  const manageable = () => info.getByRole('button', { name: /^More: / });
  // Dee is not in the contact list, so the name that she chose herself is shown, with "~" before it.
  await expect.element(info.getByRole('button', { name: /^~Dee/ })).toBeVisible();
  // Bea is the owner and there are no admins, so the user is a plain member and can manage nobody.
  expect(manageable().elements()).toHaveLength(0);
  await expect.element(info.getByRole('button', { name: 'Leave group' })).toBeVisible();

  // As an admin, the user can manage neither the owner Bea nor the other admin Cal, which leaves
  // Dee alone.
  change({ admins: [ME, CAL] });
  await expect.element(button('More: ~Dee')).toBeVisible();
  expect(manageable().elements()).toHaveLength(1);
  // As the owner, the user can manage all the others: Bea, Cal and Dee. Cal's being an admin no
  // longer matters.
  change({ createdBy: ME });
  await expect.element(info.getByRole('button', { name: 'Dissolve group' })).toBeVisible();
  expect(manageable().elements()).toHaveLength(3);

  // The app is too old for the latest change of the group.
  change({ needsUpdate: true });
  // The user is still the owner in the stored group, but useGroupInfo treats everyone as a plain
  // member while the status is `outdated`. So the button says "Leave group" again instead of
  // "Dissolve group".
  await expect.element(info.getByRole('button', { name: 'Leave group' })).toBeVisible();
  expect(manageable().elements()).toHaveLength(0);
  await expect
    .element(info.getByRole('button', { name: /^(Group name|Dissolve|Add members|Share group|Post one)/ }))
    .not.toBeInTheDocument();
  // Must be taken back first, so that the checks below show the effect of the removal alone.
  change({ needsUpdate: undefined });

  // That the user is out of the group is stored with the contact. The group's record still lists
  // the user as a member.
  store.set('contacts', (all) =>
    all.map((contact) => (contact.did === GROUP_DID ? { ...contact, removedFromGroup: true } : contact)),
  );
  // The contact lists four people. membersOf takes out the user, who is no longer a member, and
  // three remain.
  await expect.element(info.getByText('3 members (you left)')).toBeVisible();
  expect(manageable().elements()).toHaveLength(0);
  await expect.element(info.getByRole('button', { name: /^(Group name|Dissolve|Leave)/ })).not.toBeInTheDocument();
});

test('only friends can be picked for a new group, a double click creates one group, and an error keeps what was entered', async () => {
  const { store, calls, answers } = start();
  openSheet(store, 'newGroup', {});
  const sheet = page.getByRole('dialog', { name: 'New group' });
  await expect.element(sheet.getByRole('checkbox', { name: /^Cal/ })).toBeVisible();
  // Bea and Cal. The groups, the channel, the stranger and Dee are not offered.
  expect(sheet.getByRole('checkbox').elements()).toHaveLength(2);
  const create = sheet.getByRole('button', { name: 'Create group' });
  await sheet.getByRole('checkbox', { name: /^Cal/ }).click();
  // Somebody is picked, but the name is still empty.
  await expect.element(create).toBeDisabled();
  // The spaces around the name are there on purpose: the recorded calls below must contain "Lab"
  // without them.
  await sheet.getByRole('textbox', { name: 'Group name' }).fill(' Lab ');
  answers.push(async () => {
    throw new ErrorForUser('groupErr.tooManyMembers', { n: 200 });
  });
  await create.click();
  await expect.element(sheet.getByRole('alert')).toHaveTextContent('A group can have up to 200 members');

  let finish = () => {};
  // This promise stays open until finish() is called, so the second click comes while the first
  // creation is still running.
  answers.push(() => new Promise<void>((done) => (finish = done)));
  await create.dblClick();
  await expect.element(sheet.getByRole('button', { name: 'Creating…' })).toBeVisible();
  finish();
  await expect.element(sheet).not.toBeInTheDocument();
  // Two calls: the refused attempt and one for the double click. If both clicks counted, there
  // would be three. Equal arguments also show that the error changed neither the name nor the
  // picked people.
  expect(calls).toEqual(Array(2).fill(['handleCreateGroup', 'Lab', [CAL]]));
});

test('a group can be created by keyboard: Enter in the name field moves to the people, or creates the group if somebody is already picked', async () => {
  const { store, calls } = start();
  openSheet(store, 'newGroup', {});
  const sheet = page.getByRole('dialog', { name: 'New group' });
  const name = sheet.getByRole('textbox', { name: 'Group name' });
  await expect.element(name).toHaveFocus();
  await userEvent.keyboard('Lab{Enter}');
  // Bea's checkbox is the first in the list, so the space key below picks her.
  await expect.element(sheet.getByRole('checkbox', { name: /^Bea/ })).toHaveFocus();
  await userEvent.keyboard(' ');
  // The first Enter key only moved the focus. Nobody was picked then, so no group could be
  // created.
  expect(calls).toEqual([]);
  await name.click();
  await userEvent.keyboard('{Enter}');
  await expect.element(sheet).not.toBeInTheDocument();
  expect(calls).toEqual([['handleCreateGroup', 'Lab', [BEA]]]);
});

test('a member who has left the group is not counted among the readers of a message', async () => {
  const { store, services } = start();
  // Two people have read the message, but the second is not in the group. That is why the button
  // below says 1 and not 2.
  const text = message(Date.now(), 'who reads?', { isSelf: true, readByDids: [BEA, `did:quor:${'99'.repeat(16)}`] });
  store.set('conversations', { [GROUP_DID]: [text] });
  services.threads.openThread(GROUP_DID);
  await button('Read by 1').click();
  const sheet = page.getByRole('dialog', { name: 'Message Read Receipts' });
  await expect.element(sheet.getByText('Bea')).toBeVisible();
  await sheet.getByRole('tab', { name: /^Unread/ }).click();
  await expect.element(sheet.getByText('~Dee')).toBeVisible();
  // Cal and Dee. The user, who wrote the message, is not listed as somebody who has yet to read
  // it.
  expect(sheet.getByRole('listitem').elements()).toHaveLength(2);
});

test('a friend who was removed from a group is not offered when people are added, and the sheet says why', async () => {
  // Cal is still a friend in the contact list. Only `bannedDids` keeps him from being offered.
  const { store } = start({ members: [ME, BEA], bannedDids: [CAL] });
  openSheet(store, 'addMembers', { groupId: GROUP_DID });
  await expect.element(page.getByRole('dialog').getByText(/cannot be added again: Cal$/)).toBeVisible();
  expect(page.getByRole('checkbox', { name: 'Cal' }).elements()).toEqual([]);
});

test('the sheet that removes a member also removes the people whom the user picks there, and nobody is picked at first', async () => {
  const { store, calls } = start();
  openSheet(store, 'groupInfo', { groupId: GROUP_DID });
  await button('More: Cal').click();
  await info.getByRole('button', { name: 'Remove Cal' }).click();
  await button('More: Bea').click();
  await info.getByRole('button', { name: 'Remove Bea' }).click();
  const sheet = page.getByRole('dialog', { name: 'Remove Bea' });
  await expect.element(sheet.getByRole('checkbox', { name: /^Cal/ })).not.toBeChecked();
  await sheet.getByRole('checkbox', { name: /^~Dee/ }).click();
  // Searched within this sheet, because the button in the group info has the same name.
  await sheet.getByRole('button', { name: 'Remove Bea' }).click();
  await expect.element(sheet).not.toBeInTheDocument();
  // Cal had added nobody, so he was removed without a sheet and without a fourth argument. For Bea
  // that argument holds the picked people, and Cal is not among them because his checkbox was left
  // alone.
  expect(calls).toEqual([
    ['handleKickMember', GROUP_DID, CAL, 'Cal'],
    ['handleKickMember', GROUP_DID, BEA, 'Bea', [DEE]],
  ]);
});

test.each([
  ['groupInfo', 'Group info'],
  ['newGroup', 'New group'],
  ['addMembers', 'Add members'],
  ['groupLink', 'Group QR code'],
  ['muteMember', /^Mute for how long/],
  ['removeMember', 'Remove Bea'],
  ['groupSecurity', 'Group security'],
  ['groupNotice', 'Announcement'],
] as const)('the sheet %s passes the rules of WCAG in both themes', async (sheet, name) => {
  // The announcement is needed because its sheet closes without one. The muted Cal, with 0 for no
  // end, makes the group info show a muted member as well.
  const { store } = start({ notice: { text: 'At six', updatedAt: 5, updatedBy: BEA }, mutedMembers: { [CAL]: 0 } });
  // All sheets get the same arguments. `did` tells the sheets for muting and removing which member
  // they are about.
  openSheet(store, sheet, { groupId: GROUP_DID, did: BEA });
  await expect.element(page.getByRole('dialog', { name })).toBeVisible();
  // Opens Bea's buttons, so that they are checked too.
  if (sheet === 'groupInfo') await button('More: Bea').click();
  for (const theme of ['dark', 'light']) {
    document.documentElement.dataset.theme = theme;
    // The theme is passed as the message, so a failure tells in which of the two it happened.
    expect(await accessibilityFaults(), theme).toEqual([]);
  }
});
