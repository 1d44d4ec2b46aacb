/** All that the app can show, for tests that look at everything. Whoever adds a sheet or a section finds it missing here. */
import type { BrowserContextOptions, Page } from 'playwright';
import type { AppState } from '../src/foundation/app';
import type { ChatMessage, Did, GroupId } from '../src/foundation/records';
import type { SheetName, Sheets } from '../src/foundation/sheets';
import { type Locale, translate } from '../src/foundation/translate';
import { messageContent } from '../src/protocol/messageContent';
import type { SettingsSectionId, Tab } from '../src/shell/state/viewState';
import { appIn } from './appInPage';
import { attach, leaveThread, makeGroup, message, openThread, write } from './steps';
import type { TestApp } from './testApp';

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

/** Somebody with a friend, a group, and one of each kind of message that sheets are about. */
export async function meetEverything(app: TestApp, device: BrowserContextOptions): Promise<Page> {
  const [{ page }, ben] = await Promise.all([app.newUser('ada_l', device), app.newUser('ben_k')]);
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
  return page;
}

export type Screen = { name: string; open(): Promise<void> };

/** Each opens from wherever the last one has led. */
export async function everyScreen(page: Page, locale: Locale): Promise<Screen[]> {
  const app = await appIn(page);
  const set = (state: Partial<AppState>) =>
    app.evaluate(({ store }, state) => {
      for (const [name, value] of Object.entries(state)) store.set(name as keyof AppState, value as never);
    }, state);
  const { said, ...people } = await app.evaluate(({ store }) => {
    const { contacts, conversations, myIdentity } = store.get();
    const group = contacts.find(({ isGroup }) => isGroup)!.did as GroupId;
    const friend = contacts.find(({ name }) => name === 'ben_k')!.did;
    const own = (did: Did) =>
      (conversations[did] ?? []).filter(({ isSelf, isSystem, recalled }) => isSelf && !isSystem && !recalled);
    return { friend, group, groupMessage: own(group)[0]!, said: own(friend), me: myIdentity!.did };
  });
  const isPhoto = (message: ChatMessage) => messageContent(message).media !== undefined;
  const about = { ...people, message: said.findLast((one) => !isPhoto(one))!, photo: said.find(isPhoto)! };
  const goHome = () =>
    set({ activeTab: 'chats', settingsSection: null, showArchived: false, inThread: false, openSheets: [] });

  async function search() {
    await goHome();
    await page.getByLabel(translate('chats.searchPlaceholder', {}, locale)).click();
    await page.keyboard.type('tea');
    await page.getByRole('status').getByText('1').first().waitFor();
  }

  async function openThread(did: Did) {
    await set({ openSheets: [] });
    await app.evaluate(({ services }, did) => services.threads.openThread(did), did);
    await page.getByRole('log').waitFor();
  }

  async function openSheet(name: SheetName, about: object) {
    const sheet = page.locator('[role=dialog], [role=alertdialog]');
    await set({ openSheets: [] });
    await sheet.first().waitFor({ state: 'detached' });
    await app.evaluate(
      ({ store }, [name, about]) => {
        // Files cannot be handed over from here.
        const files = [new File(['sea'], 'sea.mp4', { type: 'video/mp4' })];
        store.set('openSheets', [{ id: Date.now(), name, about: name === 'offerFiles' ? { ...about, files } : about }]);
      },
      [name, about] as const,
    );
    await sheet.first().waitFor();
  }

  return [
    ...tabs.map((activeTab) => ({ name: activeTab, open: () => goHome().then(() => set({ activeTab })) })),
    ...(Object.keys(sections) as SettingsSectionId[]).map((settingsSection) => ({
      name: `settings ${settingsSection}`,
      async open() {
        await goHome();
        await set({ activeTab: 'profile', settingsSection });
        await page.locator(`[data-settings-section="${settingsSection}"]`).waitFor();
      },
    })),
    { name: 'archived', open: () => goHome().then(() => set({ showArchived: true })) },
    { name: 'search', open: search },
    { name: 'thread', open: () => openThread(about.friend) },
    { name: 'group', open: () => openThread(about.group) },
    ...Object.entries(everySheet(about)).map(([name, properties]) => ({
      name: `sheet ${name}`,
      async open() {
        await set(underway(about.friend, about.group, about.me) as Partial<AppState>);
        await openSheet(name as SheetName, properties);
      },
    })),
    {
      name: 'app lock',
      async open() {
        await set({ openSheets: [], appLocked: true });
        await page.getByText(translate('applock.title', {}, locale)).waitFor();
      },
    },
  ];
}
