/** Every screen and every sheet on the smallest phone, in both languages and themes, and with letters twice as large. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type { AppState } from '../src/foundation/app';
import type { ChatMessage, Did, GroupId } from '../src/foundation/records';
import type { SheetName, Sheets } from '../src/foundation/sheets';
import type { TextKey } from '../src/foundation/texts/catalogs';
import { translate } from '../src/foundation/translate';
import { messageContent } from '../src/protocol/messageContent';
import type { SettingsSectionId, Tab } from '../src/shell/state/viewState';
import { accessFaults, lookForFaults } from './accessFaults';
import { appIn } from './appInPage';
import { brokenText } from './brokenText';
import { attach, leaveThread, makeGroup, message, openThread, write } from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();
const phone = { viewport: { width: 320, height: 600 } };
const looks = [
  { locale: 'en', theme: 'light' },
  { locale: 'zh', theme: 'dark' },
] as const;
type Look = (typeof looks)[number];

const adopt = (page: Page, { locale, theme }: Look) =>
  page.evaluate(
    ({ locale, theme }) => {
      localStorage.setItem('halvex_locale_v1', locale);
      localStorage.setItem('hv_theme_mode', theme);
    },
    { locale, theme },
  );

/** What was found where, so that one run tells of everything. */
async function collectFaults(page: Page) {
  const found: string[] = [];
  const browser = await page.context().newCDPSession(page);
  /** As people choose it in their browser, where it is 16 px at first. */
  const setLetters = (px: number) => browser.send('Page.setFontSizes', { fontSizes: { standard: px } });
  const look = async (where: string) => {
    found.push(...(await accessFaults(page)).map((fault) => `${where}: ${fault}`));
    await setLetters(32);
    const faults = [...(await accessFaults(page)), ...(await brokenText(page))];
    found.push(...faults.map((fault) => `${where}, with large letters: ${fault}`));
    await setLetters(16);
  };
  return { found, look };
}

type About = { friend: Did; group: GroupId; groupMessage: ChatMessage; message: ChatMessage; photo: ChatMessage };

/** One of each, and the compiler asks for those that are new. */
const everySheet = ({ friend: did, group: groupId, ...about }: About): { [N in SheetName]: Sheets[N] } => ({
  messageMenu: { did, message: about.message },
  forward: { did, messages: [about.message] },
  readReceipts: { did: groupId, msgId: about.groupMessage.id },
  remark: { did },
  attach: { did },
  offerFiles: { did, files: [] },
  picture: { did, message: about.photo, media: messageContent(about.photo).media! },
  gallery: { did },
  maps: { place: { lat: 31.23, lon: 121.47, label: 'The Bund' } },
  call: {},
  whiteboard: { chatId: groupId, chatName: 'Weekend hikes' },
  meeting: {},
  invitation: { did: `did:quor:${'7'.repeat(32)}` },
  addFriend: {},
  friendRequests: {},
  scanner: {},
  nearfield: {},
  chatMenu: { did },
  expireTimer: { did },
  safety: { did },
  pushOffer: {},
  diagnostics: {},
  auditLog: {},
  geekLab: {},
  networkTopology: {},
  quorBeam: {},
  assistantKey: {},
  scheduleSend: { did, draftText: 'Happy birthday!' },
  scheduledQueue: { did },
  outbox: {},
  moments: {},
  newChannel: {},
  faceToFace: {},
  onboarding: {},
  profileSetup: {},
  cloudBackup: {},
  vaultArchive: {},
  backupNudge: { durableMsgCount: 120 },
  deviceList: {},
  multiDeviceSync: {},
  recoveryWords: {},
  newGroup: {},
  groupInfo: { groupId },
  addMembers: { groupId },
  groupLink: { groupId },
  muteMember: { groupId, did },
  groupSecurity: { groupId },
  groupNotice: { groupId },
});

/** What a call and a meeting show, as if they went on. */
const underway = (friend: Did, group: GroupId, me: Did) => {
  const own = { muted: false, camOff: true, speakerOn: true, localStream: null, isScreenSharing: false } as const;
  return {
    callUi: {
      ...{
        ...own,
        peerDid: friend,
        peerName: 'ben_k',
        callId: 'one',
        mode: 'video',
        role: 'caller',
        phase: 'connected',
      },
      ...{ remoteStream: null, connectedAt: Date.now() },
    },
    meetingUi: {
      ...{ ...own, meetingId: 'one', groupId: group, groupName: 'Weekend hikes', mode: 'video', isHost: true },
      ...{ hostDid: me, hostName: 'ada_l', startedAt: Date.now(), screenSharingDid: null },
      participants: [{ did: me, name: 'ada_l', stream: null, connectionState: 'connected' }],
    },
  } satisfies Partial<AppState>;
};

const tabs: readonly Tab[] = ['chats', 'contacts', 'discover', 'profile'];
const sections: Record<SettingsSectionId, true> = {
  ...{ account: true, notify: true, theme: true, font: true, presence: true, language: true, backup: true },
  ...{ applock: true, security: true, 'private-gateway': true, blocked: true, storage: true, danger: true },
};

test('no screen and no sheet shuts anybody out', async () => {
  const [{ page }, ben] = await Promise.all([app.newUser('ada_l', phone), app.newUser('ben_k')]);
  await makeGroup(page, 'Weekend hikes', [ben.name]);
  await write(page, 'who brings water?');
  await (await appIn(page)).evaluate(async ({ store, services }) => {
    const group = store.get().contacts.find(({ isGroup }) => isGroup)!;
    await services.groupActions.handleUpdateGroupNotice(group.did as `group:${string}`, 'Saturday at eight');
  });
  await leaveThread(page);
  await openThread(page, ben.name);
  await write(page, 'tea?');
  await message(page, 'tea?').waitFor();
  await attach(page, 'Photos', { name: 'sea.png', mimeType: 'image/png', buffer: await page.screenshot() });
  // Its file is at the gateway, and the message names it.
  await page.waitForFunction(
    ({ store }) =>
      Object.values(store.get().conversations).some((rows) => / media_v1/.test(rows.at(-1)!.text.replace(/\W+/g, ' '))),
    await appIn(page),
  );

  await lookForFaults(page);
  const all: string[] = [];
  for (const one of looks) {
    await adopt(page, one);
    await page.reload();
    await page.getByRole('main').getByRole('listitem').first().waitFor();
    const { found, look } = await collectFaults(page);
    const running = await appIn(page);
    const set = (state: Partial<AppState>) =>
      running.evaluate(({ store }, state) => {
        for (const [name, value] of Object.entries(state)) store.set(name as keyof AppState, value as never);
      }, state);

    for (const activeTab of tabs) {
      await set({ activeTab });
      await look(`${one.locale} ${activeTab}`);
    }
    for (const settingsSection of Object.keys(sections) as SettingsSectionId[]) {
      await set({ settingsSection });
      await page.locator(`[data-settings-section="${settingsSection}"]`).waitFor();
      await look(`${one.locale} settings ${settingsSection}`);
    }
    const about = await running.evaluate(({ store }) => {
      const { contacts, conversations, myIdentity } = store.get();
      const group = contacts.find(({ isGroup }) => isGroup)!.did as GroupId;
      const friend = contacts.find(({ name }) => name === 'ben_k')!.did;
      const own = (did: Did) => (conversations[did] ?? []).filter(({ isSelf, isSystem }) => isSelf && !isSystem);
      const [message, photo] = own(friend);
      return { friend, group, groupMessage: own(group)[0]!, message: message!, photo: photo!, me: myIdentity!.did };
    });
    await set({ activeTab: 'chats', settingsSection: null, showArchived: true });
    await look(`${one.locale} archived`);
    await set({ showArchived: false });
    await page.getByLabel(translate('chats.searchPlaceholder', {}, one.locale)).click();
    await page.keyboard.type('tea');
    await page.getByRole('status').getByText('1').first().waitFor();
    await look(`${one.locale} search`);
    await page.getByRole('button', { name: translate('chats.searchCancel', {}, one.locale) }).click();
    for (const did of [about.friend, about.group]) {
      await running.evaluate(({ services }, did) => services.threads.openThread(did), did);
      await page.getByRole('log').waitFor();
      await look(`${one.locale} thread ${did.slice(0, 5)}`);
    }
    await set(underway(about.friend, about.group, about.me) as Partial<AppState>);
    for (const [name, properties] of Object.entries(everySheet(about))) {
      await running.evaluate(
        ({ store }, [name, about]) => {
          // Files cannot be handed over from here.
          const files = [new File(['sea'], 'sea.mp4', { type: 'video/mp4' })];
          store.set('openSheets', [
            { id: Date.now(), name, about: name === 'offerFiles' ? { ...about, files } : about },
          ]);
        },
        [name as SheetName, properties] as const,
      );
      const sheet = page.locator('[role=dialog], [role=alertdialog]').last();
      await sheet.waitFor().catch(() => found.push(`${one.locale} ${name} never opened`));
      await look(`${one.locale} sheet ${name}`);
      await set({ openSheets: [] });
      await sheet.waitFor({ state: 'detached' });
    }
    await set({ appLocked: true });
    await page.getByText(translate('applock.title', {}, one.locale)).waitFor();
    await look(`${one.locale} app lock`);
    await set({ appLocked: false });
    all.push(...found);
  }
  expect(all).toEqual([]);
});

test('nor does the way in', async () => {
  const { page } = await app.newDevice('new_here', '/', phone);
  await lookForFaults(page);
  const all: string[] = [];
  for (const one of looks) {
    const { found, look } = await collectFaults(page);
    const button = (text: TextKey) => page.getByRole('button', { name: translate(text, {}, one.locale) });
    await page.evaluate(() => localStorage.clear());
    await adopt(page, one);
    await page.reload();
    await button('splash.createIdentity').waitFor();
    await look(`${one.locale} welcome`);
    // It may have gone on by itself.
    await button('splash.createIdentity')
      .click({ timeout: 1_000 })
      .catch(() => {});
    await page.getByLabel(translate('vault.quorIdLabel', {}, one.locale)).fill('new_here');
    await page.getByText(translate('vault.quorIdAvailable', {}, one.locale)).waitFor();
    await look(`${one.locale} name`);
    await button('gate.nextPassword').click();
    await page.getByLabel(translate('vault.passwordLabel', {}, one.locale)).fill('short');
    await look(`${one.locale} password`);
    await button('vault.back').click();
    await button('vault.switchAccountOrRestore').click();
    await look(`${one.locale} restore`);
    await button('gate.openLegacy').click();
    await look(`${one.locale} restore by words`);
    all.push(...found);
  }
  expect(all).toEqual([]);
});
