/** Tests groups in real pages: what the gateway learns about them, and what survives closed pages and second tabs. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { decodeEnvelope } from '../src/protocol/messageEnvelope';
import { appIn } from './appInPage';
import { type Person, startAppForFile } from './testApp';

const app = await startAppForFile();
/**
 * The tests below run in order and share these three people. One of them replaces `ada.page`, so
 * read the page from the person each time instead of keeping it in a variable.
 */
const [[ada, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);

const didOf = async ({ page }: Person) => (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);

/** Creates a group, and returns its id. */
const found = async (page: Page, name: string, ...members: Person[]) => {
  const dids = await Promise.all(members.map(didOf));
  return (await appIn(page)).evaluate(
    async ({ store, services }, { name, dids }) => {
      // The group is looked up by name once the creation has finished. Names must therefore differ
      // between the tests, or the id of an earlier group would be returned.
      await services.groupActions.handleCreateGroup(name, dids);
      return store.get().groups.find((group) => group.name === name)!.id;
    },
    { name, dids },
  );
};
const write = async (page: Page, groupId: string, body: string) =>
  (await appIn(page)).evaluate(({ services }, { groupId, body }) => services.messageSender.send(groupId, { body }), {
    groupId,
    body,
  });
/**
 * Gives null for a group that the page doesn't know yet, so that a test can poll until it appears.
 */
const group = async (page: Page, groupId: string) =>
  (await appIn(page)).evaluate(({ store }, id) => store.get().groups.find((one) => one.id === id) ?? null, groupId);

/** The texts in a group without the app's notices, and how many messages are unread. */
async function thread(page: Page, groupId: string) {
  const rows = await (await appIn(page)).evaluate(({ store }, id) => store.get().conversations[id] ?? [], groupId);
  // The envelope is decoded here in the test process, not in the page. Notices are dropped from
  // the texts, but the unread count below includes every row, so an unread notice would raise it.
  const texts = rows.flatMap(({ text, isSystem }) => (isSystem ? [] : [decodeEnvelope(text).body]));
  return { texts, unread: rows.filter(({ isUnread }) => isUnread).length };
}

/** Waits until the page shows its chats and is connected. */
async function started(page: Page) {
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  await page.waitForFunction(({ store }) => store.get().gatewayStatus === 'ok', await appIn(page));
}
async function openTab(person: Person): Promise<Page> {
  // A page in the same context shares the storage of the person's other tabs, which makes it a
  // second tab and not a second device.
  const page = await person.context.newPage();
  await page.goto(app.origin);
  await started(page);
  return page;
}

test('a message reaches the members of a new group immediately, and the gateway never has it unencrypted', async () => {
  const { frames, settings } = app.gateway;
  // Taken before the group exists, so that its creation is among the frames examined.
  const before = frames.length;
  const lab = await found(ada.page, 'Lab', ben, cal);
  const secret = 'ptarmigan-4711-lante';
  await write(ada.page, lab, secret);
  for (const { page } of [ben, cal]) await expect.poll(() => thread(page, lab)).toEqual({ texts: [secret], unread: 1 });
  const me = await didOf(ada);
  // Only Ada's frames count. One distinct fanout is expected although the message goes to two
  // people.
  const sent = frames.slice(before).filter(({ did }) => did === me);
  // Count a request once, even if the app has sent it again.
  for (const kind of ['GroupCommit', 'RelayFanout'])
    expect(new Set(sent.flatMap(({ action, data }) => (action === kind ? JSON.stringify(data) : []))).size).toBe(1);
  // This searches the frames of everybody since the start, not only those that Ada sent for this
  // group.
  expect(JSON.stringify(frames)).not.toContain(secret);
  for (const file of readdirSync(settings.dataDir, { recursive: true, withFileTypes: true }))
    if (file.isFile()) expect(readFileSync(join(file.parentPath, file.name)).includes(secret), file.name).toBe(false);
});

test('a group that was created offline survives closing the page, and is created only once', async () => {
  const { switches } = app.gateway;
  // Refuse first, then cut. The other way round, the app could connect again in between.
  switches.refuseConnections = true;
  app.gateway.cut();
  const club = await found(ada.page, 'Club', ben, cal);
  await write(ada.page, club, 'Anybody there?');
  await ada.page.close();
  // Must come before opening the tab, because `openTab` waits until the page is connected.
  switches.refuseConnections = false;
  ada.page = await openTab(ada);
  for (const { page } of [ben, cal])
    await expect.poll(async () => (await thread(page, club)).texts).toEqual(['Anybody there?']);
  // All three must agree on sequence number 1, including Ada, whose new page had to load the group
  // from storage.
  for (const { page } of [ada, ben, cal])
    expect(await (await appIn(page)).evaluate(({ services }, id) => services.groupLogs.seqOf(id), club)).toBe(1);
});

test('if one tab adds a member while the other tab learns that another member has left, both changes take effect', async () => {
  const dee = await app.newUser('dee_o');
  const trio = await found(ada.page, 'Trio', ben, cal);
  // Ben and Cal must know all three members before anything changes, and the second tab must know
  // the group before it can add somebody.
  for (const { page } of [ben, cal]) await expect.poll(async () => (await group(page, trio))?.members.length).toBe(3);
  const { epoch } = (await group(ada.page, trio))!;
  const second = await openTab(ada);
  await expect.poll(() => group(second, trio)).not.toBe(null);
  const newcomer = await didOf(dee);
  // Started together, so that neither change waits for the other to be finished.
  await Promise.all([
    (await appIn(second)).evaluate(
      ({ services }, { trio, newcomer }) => services.groupActions.handleAddMembers(trio, [newcomer]),
      { trio, newcomer },
    ),
    (await appIn(ben.page)).evaluate(async ({ services }, trio) => {
      // Answers the confirmation in code, so that leaving does not wait for a click.
      services.overlays.confirm = async () => true;
      await services.groupActions.leaveGroup(trio);
    }, trio),
  ]);
  // The group had three members and has three again: Dee joined and Ben left. Comparing the number
  // alone would prove nothing, so the sorted DIDs are compared.
  const members = (await Promise.all([ada, cal, dee].map(didOf))).sort();
  for (const page of [ada.page, second])
    await expect.poll(async () => [...((await group(page, trio))?.members ?? [])].sort()).toEqual(members);
  // After a reload the pages can't rely on what they had in memory, so this checks that the merged
  // result was kept.
  await Promise.all([ada.page.reload(), second.reload()]);
  for (const page of [ada.page, second]) {
    await started(page);
    await expect.poll(async () => [...((await group(page, trio))?.members ?? [])].sort()).toEqual(members);
    // The epoch must have risen by exactly one, although two changes were made.
    expect((await group(page, trio))?.epoch).toBe(epoch + 1);
  }
  await second.close();
});
