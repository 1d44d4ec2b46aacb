/**
 * Tests that unfinished posts, drawings and uploads survive interruptions, and that neither they nor what is chosen in an open attachment
 * sheet reaches the wrong people. For unfinished messages, see `unfinishedMessages.test.ts`.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { defaultSettings } from '../server/settings';
import type { Did } from '../src/foundation/records';
import { appIn } from './appInPage';
import { nextBuild } from './nextBuild';
import { attach, comeBackLater, leaveThread, openThread } from './steps';
import { startTestApp } from './testApp';

const folder = mkdtempSync(join(tmpdir(), 'halvex-app-'));
cpSync(defaultSettings().appDir, folder, { recursive: true });
const app = await startTestApp({ appDir: folder });
afterAll(async () => {
  await app.stop();
  rmSync(folder, { recursive: true, force: true });
});
const [ada, ben] = await app.twoUsers();
const { page } = ada;
const CAL_DID: Did = `did:quor:${'ca'.repeat(16)}`;
const EVE_DID: Did = `did:quor:${'ee'.repeat(16)}`;

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const list = () => page.getByRole('heading', { name: /^Chats/ }).waitFor();
const heading = (name: string) => page.getByRole('main').getByRole('heading', { name });
const adaDid = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);

/** Lets Ben create a group with Ada as a member, and opens it on her page. */
async function enterGroup(name: string): Promise<Did> {
  await page.goto(app.origin);
  await list();
  await (await appIn(ben.page)).evaluate(
    ({ services }, [name, did]) => services.groupActions.handleCreateGroup(name!, [did!]),
    [name, adaDid],
  );
  await (await appIn(page)).evaluate(({ store }, did) => {
    store.set('contacts', (all) => [...all.filter((one) => one.did !== did), { did, name: 'Cal' }]);
  }, CAL_DID);
  await openThread(page, name);
  return (await appIn(page)).evaluate(({ store }) => store.get().activeContactDid);
}

const tapNotification = (did: Did) =>
  page.evaluate((chatWith) => {
    const data = { type: 'OPEN_CHAT', chatWith };
    navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data }));
  }, did);

async function mute(group: Did, durationMs: number) {
  await (await appIn(ben.page)).evaluate(
    ({ services }, [group, did, durationMs]) =>
      services.groupActions.handleMuteGroupMember(group as Did, did as Did, durationMs as number),
    [group, adaDid, durationMs],
  );
  const isMuted = async () =>
    (await appIn(page)).evaluate(
      ({ store }, group) => Object.keys(store.get().groups.find(({ id }) => id === group)!.mutedMembers ?? {}).length,
      group,
    );
  await expect.poll(isMuted).toBe(durationMs < 0 ? 0 : 1);
}

const WAYS_TO_INTERRUPT_UNFINISHED_WORK = {
  async 'a notification of another chat'() {
    await tapNotification(CAL_DID);
    await heading('Cal').waitFor();
  },
  async 'a notification of the same chat'(group: Did) {
    await tapNotification(group);
    await page.getByLabel('Message…').waitFor();
  },
  async 'an invite link'() {
    await (await appIn(page)).evaluate(
      ({ store }, did) => store.set('openingLink', { kind: 'befriend', did }),
      EVE_DID,
    );
    const question = page.getByRole('dialog', { name: /^Add as a friend/ });
    await question.getByRole('button', { name: 'Close' }).click();
    await question.waitFor({ state: 'detached' });
  },
  async Back() {
    await page.goBack();
  },
  /** If the browser asks whether to leave the page, Ada stays. */
  async 'a reload'() {
    const over = [page.waitForEvent('load'), page.waitForEvent('dialog').then((dialog) => dialog.dismiss())];
    for (const one of over) one.catch(() => undefined);
    await page.evaluate(() => void setTimeout(() => location.reload()));
    await Promise.race(over);
  },
  async muted(group: Did) {
    await mute(group, 0);
  },
  /** The button "Update Now" is above the list of chats, so Ada first leaves the screen with her unfinished work. */
  async '“Update Now”'() {
    nextBuild(folder);
    await tapNotification(CAL_DID);
    await comeBackLater(page);
    await button('Update Now').click();
  },
  async removed(group: Did) {
    await (await appIn(ben.page)).evaluate(
      ({ services }, [group, did]) => {
        void services.groupActions.handleKickMember(group!, did!, 'Ada');
      },
      [group, adaDid],
    );
    await ben.page.getByRole('alertdialog').getByRole('button', { name: 'Remove Ada' }).click();
    await expect
      .poll(async () =>
        (await appIn(page)).evaluate(
          ({ store }, group) => store.get().contacts.find(({ did }) => did === group)?.removedFromGroup,
          group,
        ),
      )
      .toBe(true);
  },
};

type Interruption = keyof typeof WAYS_TO_INTERRUPT_UNFINISHED_WORK;
type Column = {
  begin(): Promise<void>;
  /** For each interruption: checks what is left of the unfinished post, drawing or upload, and begins it again if necessary. */
  after: Record<Interruption, (group: Did) => Promise<void>>;
};

/** An unfinished post with text and a photo. */
function post(): Column {
  const text = page.getByRole('dialog', { name: 'New Moment' }).getByRole('textbox');
  const picture = page.getByRole('img', { name: 'sea.png' });
  const write = () =>
    page.getByRole('dialog', { name: 'Moments' }).getByRole('button', { name: 'Post Moment' }).first().click();
  async function isThere() {
    await picture.waitFor();
    expect(await text.inputValue()).toBe('a long day');
  }
  async function open() {
    await button('Discover').click();
    await button(/^Moments/).click();
    await write();
  }
  /** Returns to the Discover tab, where the unfinished post is still open. */
  async function goBack() {
    await leaveThread(page);
    await button('Discover').click();
    await isThere();
  }
  async function openAnew() {
    await list();
    await open();
    await isThere();
  }
  return {
    async begin() {
      const png = await page.screenshot();
      await leaveThread(page);
      await open();
      await text.fill('a long day');
      const chooser = page.waitForEvent('filechooser');
      await button(/^Add photos/).click();
      await (await chooser).setFiles({ name: 'sea.png', mimeType: 'image/png', buffer: png });
      await isThere();
    },
    after: {
      'a notification of another chat': goBack,
      'a notification of the same chat': goBack,
      'an invite link': isThere,
      async Back() {
        await write();
        await isThere();
      },
      'a reload': openAnew,
      muted: isThere,
      '“Update Now”': openAnew,
      removed: isThere,
    },
  };
}

/** A drawing on the whiteboard of a meeting. */
function board(name: string): Column {
  const paper = page.getByRole('dialog', { name: /whiteboard$/ }).getByRole('img', { name });
  const ink = () =>
    paper.evaluate((canvas) => {
      const { width, height } = canvas as HTMLCanvasElement;
      const { data } = (canvas as HTMLCanvasElement).getContext('2d')!.getImageData(0, 0, width, height);
      return data.some((value) => value > 0);
    });
  const isThere = () => expect.poll(ink).toBe(true);
  /** Returns to the meeting from its small window. */
  async function goBack() {
    await button('Expand').click();
    await button('Whiteboard').click();
    await isThere();
  }
  /** Chooses "Cancel" when the app asks whether to end the meeting. */
  async function stay() {
    await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
  }
  return {
    async begin() {
      await button('Group voice meeting').click();
      await button('Whiteboard').click();
      const { x, y } = (await paper.boundingBox())!;
      await page.mouse.move(x + 30, y + 30);
      await page.mouse.down();
      await page.mouse.move(x + 200, y + 90, { steps: 3 });
      await page.mouse.up();
      await isThere();
    },
    after: {
      'a notification of another chat': goBack,
      'a notification of the same chat': goBack,
      'an invite link': isThere,
      Back: goBack,
      'a reload': isThere,
      muted: isThere,
      async '“Update Now”'() {
        await stay();
        await goBack();
      },
      // When Ada is removed from the group, the meeting ends for her, but her drawing stays visible.
      removed: isThere,
    },
  };
}

/** A file whose upload is held back by the test. */
function upload(name: string): Column {
  let count = 0;
  const file = () => `notes ${count}.txt`;
  const row = (at = page) => at.getByRole('log').getByText(file(), { exact: true });
  async function begin() {
    await (await appIn(page)).evaluate(({ services }) => {
      const gateway = services.session!.gateway;
      const put = gateway.putBlob.bind(gateway);
      const isLetGo = new Promise<void>((letGo) => Object.assign(window, { letGo }));
      gateway.putBlob = (data) => isLetGo.then(() => put(data));
    });
    count++;
    await attach(page, 'Encrypted File', {
      name: file(),
      mimeType: 'text/plain',
      buffer: Buffer.from('for you alone'),
    });
    await row().waitFor();
  }
  /** Lets the delayed upload finish, and waits until the chat offers the file for download. */
  async function comesThrough() {
    await page.evaluate(() => (window as unknown as { letGo(): void }).letGo());
    await page
      .getByRole('log')
      .getByText(/Tap to download$/)
      .nth(count - 1)
      .waitFor();
  }
  async function goBack() {
    await leaveThread(page);
    await openThread(page, name);
    await row().waitFor();
  }
  /** Checks that the friend has received the file exactly once. */
  async function arrives() {
    await row(ben.page).waitFor();
    expect(await row(ben.page).count()).toBe(1);
  }
  return {
    begin,
    after: {
      async 'a notification of another chat'() {
        expect(await row().count()).toBe(0);
        await goBack();
      },
      'a notification of the same chat': () => row().waitFor(),
      'an invite link': () => row().waitFor(),
      async Back() {
        await openThread(page, name);
        await row().waitFor();
      },
      async 'a reload'() {
        await list();
        await arrives();
        await openThread(page, name);
        await begin();
      },
      // The file is sent as soon as Ada may write again.
      async muted(group) {
        await comesThrough();
        await mute(group, -1);
        await arrives();
        await begin();
      },
      async '“Update Now”'() {
        await list();
        await arrives();
        await openThread(page, name);
        await begin();
      },
      async removed() {
        await comesThrough();
        expect([await row().count(), await row(ben.page).count()]).toEqual([1, 0]);
      },
    },
  };
}

/** The sheet for attachments. What Ada chooses there must go to the chat for which she opened it. */
function sheet(name: string): Column {
  const card = button('Contact Card');
  const isGone = () => card.waitFor({ state: 'detached' });
  const begin = () =>
    button('Add attachment')
      .click()
      .then(() => card.waitFor());
  async function again() {
    await openThread(page, name);
    await begin();
  }
  async function isRefused(why: string) {
    await card.click();
    await page.getByRole('alert').getByText(why).first().waitFor();
    expect(await ben.page.getByRole('log').getByText(ada.name, { exact: true }).count()).toBe(0);
  }
  return {
    begin,
    after: {
      async 'a notification of another chat'() {
        await isGone();
        await leaveThread(page);
        await again();
      },
      async 'a notification of the same chat'() {
        await isGone();
        await begin();
      },
      'an invite link': () => card.waitFor(),
      async Back() {
        await isGone();
        await begin();
      },
      async 'a reload'() {
        await list();
        await again();
      },
      async muted(group) {
        await isRefused('Group is currently muted by admin');
        await mute(group, -1);
        await begin();
      },
      async '“Update Now”'() {
        await list();
        await again();
      },
      removed: () => isRefused('You are no longer in this group'),
    },
  };
}

test.each([
  ['a drawing', board],
  ['an upload', upload],
  ['a sheet of the chat', sheet],
  ['a post', post],
] as const)(
  'unfinished work is not lost through a notification, link, reload or update, nor if the user is muted in or removed from the group: %s',
  async (what, column) => {
    const name = `Group with ${what}`;
    const group = await enterGroup(name);
    const { begin, after } = column(name);
    await begin();
    for (const interruption of Object.keys(WAYS_TO_INTERRUPT_UNFINISHED_WORK) as Interruption[]) {
      await WAYS_TO_INTERRUPT_UNFINISHED_WORK[interruption](group);
      await after[interruption](group);
    }
  },
);

test('in all tests of this file, no unfinished post, drawing or file has reached the wrong people', async () => {
  const outsideOfGroups = async ({ page }: typeof ada) =>
    (await appIn(page)).evaluate(({ store }) => {
      const { conversations, moments } = store.get();
      const rows = Object.entries(conversations).flatMap(([did, rows]) => (did.includes(':group:') ? [] : rows));
      return { said: rows.filter(({ isSystem }) => !isSystem), posts: moments.posts };
    });
  expect(await Promise.all([ada, ben].map(outsideOfGroups))).toEqual(Array(2).fill({ said: [], posts: [] }));
});
