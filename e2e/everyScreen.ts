/** Lists all screens and sheets, for tests that look at each one. A new sheet or settings section has to be added here. */
import type { BrowserContextOptions, Page } from 'playwright';
import { gateTexts, vaultTexts } from '../src/accounts/texts';
import type { GateMode } from '../src/accounts/useVaultGate';
import type { AppState } from '../src/foundation/app';
import type { ChatMessage, Did, GroupId } from '../src/foundation/records';
import type { SheetName, Sheets } from '../src/foundation/sheets';
import { type Locale, translate } from '../src/foundation/translate';
import { messageContent } from '../src/protocol/messageContent';
import type { SettingsSectionId, Tab } from '../src/shell/state/viewState';
import { appIn } from './appInPage';
import { attach, leaveThread, makeGroup, message, openThread, write } from './steps';
import type { TestApp } from './testApp';

/**
 * Builds lists of named functions that bring a running app from one screen to another.
 * `signInWithExamples` prepares the account, and `everyScreen` then looks up its friend, group and
 * messages and passes them to `everySheet` as the subjects of the sheets. Those openers mostly
 * write the app's state directly instead of clicking through menus, and they close open sheets
 * first. `everySignInScreen` works differently: it puts localStorage back to a snapshot and then
 * clicks through the forms. Both lists hold a handle into the loaded page, so they have to be
 * built again after a reload.
 */
type About = { friend: Did; group: GroupId; groupMessage: ChatMessage; message: ChatMessage; photo: ChatMessage };

/** One example of each sheet. The compiler reports missing ones. */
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
  backupNudge: {},
  deviceList: {},
  multiDeviceSync: {},
  recoveryWords: {},
  newGroup: {},
  groupInfo: { groupId },
  addMembers: { groupId },
  groupLink: { groupId },
  muteMember: { groupId, did },
  removeMember: { groupId, did },
  groupSecurity: { groupId },
  groupNotice: { groupId },
});

/** The app's state during a call and a meeting, without real connections. */
const underway = (friend: Did, group: GroupId, me: Did) => {
  // The call and the meeting both spread these fields. With null streams, neither needs a camera
  // or a microphone.
  const own = { muted: false, camOff: true, speakerOn: true, localStream: null, isScreenSharing: false } as const;
  // `satisfies` lets the compiler compare these examples with the real state, so a renamed field
  // is reported here although the caller casts the result.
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
      participants: [{ did: me, name: 'ada_l', stream: null, connectionState: 'connected', mode: 'video' }],
    },
  } satisfies Partial<AppState>;
};

/**
 * Unlike `sections` below, this array is not checked for completeness. A new tab has to be added
 * by hand.
 */
const tabs: readonly Tab[] = ['chats', 'contacts', 'discover', 'profile'];
/**
 * Only the keys are used. The values exist because a `Record` makes the compiler report a missing
 * section, which an array of names would not do.
 */
const sections: Record<SettingsSectionId, true> = {
  ...{ account: true, notify: true, theme: true, font: true, presence: true, language: true, backup: true },
  ...{ applock: true, security: true, 'private-gateway': true, blocked: true, storage: true, danger: true },
};

/** Signs in a user with a friend, a group, and the messages about which `everyScreen` opens sheets. */
export async function signInWithExamples(app: TestApp, device: BrowserContextOptions) {
  const [{ page }, ben] = await Promise.all([app.newUser('ada_l', device), app.newUser('ben_k')]);
  await makeGroup(page, 'Weekend hikes', [ben.name]);
  // `everyScreen` needs an own message in the group that is neither a system message nor recalled,
  // because it opens the read receipts for the first such message.
  await write(page, 'who brings water?');
  await (await appIn(page)).evaluate(async ({ store, services }) => {
    const group = store.get().contacts.find(({ isGroup }) => isGroup)!;
    await services.groupActions.handleUpdateGroupNotice(group.did as `group:${string}`, 'Saturday at eight');
  });
  await leaveThread(page);
  await openThread(page, ben.name);
  await write(page, 'tea?');
  await message(page, 'tea?').waitFor();
  // A screenshot of the page serves as the photo, so no image file has to be kept for the tests.
  await attach(page, 'Photos', { name: 'sea.png', mimeType: 'image/png', buffer: await page.screenshot() });
  // Wait until the photo is uploaded.
  await page.waitForFunction(
    ({ store }) =>
      Object.values(store.get().conversations).some((rows) => / media_v1/.test(rows.at(-1)!.text.replace(/\W+/g, ' '))),
    await appIn(page),
  );
  return { page, friend: ben };
}

export type Screen = { name: string; open(): Promise<void> };

/** Lists all screens. Each has a function that opens it from any other screen. */
export async function everyScreen(page: Page, locale: Locale): Promise<Screen[]> {
  const app = await appIn(page);
  // The values are serialized on their way into the page. So streams, files and functions cannot
  // be passed here, which is why `openSheet` creates its file inside the page.
  const set = (state: Partial<AppState>) =>
    app.evaluate(({ store }, state) => {
      for (const [name, value] of Object.entries(state)) store.set(name as keyof AppState, value as never);
    }, state);
  /** The text of the messages that `fillLists` adds and removes. Sheets must not be opened for these messages, because they come and go. */
  const WAITING_TEXT = 'from the tunnel';
  const { said, ...people } = await app.evaluate(({ store }, WAITING_TEXT) => {
    const { contacts, conversations, myIdentity } = store.get();
    const group = contacts.find(({ isGroup }) => isGroup)!.did as GroupId;
    const friend = contacts.find(({ name }) => name === 'ben_k')!.did;
    // Keeps only the user's own messages that can still be acted on, and yields an empty list for
    // a chat without messages.
    const own = (did: Did) =>
      (conversations[did] ?? []).filter(
        ({ isSelf, isSystem, recalled, text }) => isSelf && !isSystem && !recalled && text !== WAITING_TEXT,
      );
    return { friend, group, groupMessage: own(group)[0]!, said: own(friend), me: myIdentity!.did };
  }, WAITING_TEXT);
  const isPhoto = (message: ChatMessage) => messageContent(message).media !== undefined;
  // Takes the newest text but the oldest photo. After `signInWithExamples`, the own messages to
  // the friend are "tea?" and then the photo: `findLast` passes over the photo and returns "tea?".
  // If a test sends another text before it calls `everyScreen`, the sheets open for that text
  // instead.
  const about = { ...people, message: said.findLast((one) => !isPhoto(one))!, photo: said.find(isPhoto)! };
  // Resets the tab, settings section, archive, thread and sheets together, since any of them may
  // be left over from the previous screen. It does not touch the call, the meeting or the app
  // lock.
  const goHome = () =>
    set({ activeTab: 'chats', settingsSection: null, showArchived: false, inThread: false, openSheets: [] });

  async function search() {
    await goHome();
    await page.getByLabel(translate('chats.searchPlaceholder', {}, locale)).click();
    await page.keyboard.type('tea');
    // The word "tea" occurs in the example message "tea?". The screen counts as open once a status
    // shows a 1, which may be part of a longer text.
    await page.getByRole('status').getByText('1').first().waitFor();
  }

  // Hides the imported step of the same name within `everyScreen`. This one takes an id and asks
  // the app's service, so it works for groups as well as friends.
  async function openThread(did: Did) {
    await set({ openSheets: [] });
    await app.evaluate(({ services }, did) => services.threads.openThread(did), did);
    await page.getByRole('log').waitFor();
  }

  // Such a message exists only in the store and is not sent. The default id is the current time,
  // so messages made within the same millisecond need ids of their own, as in `fillLists`.
  const ownMessage = (text: string, status: 'sent' | 'sending', id = Date.now()): ChatMessage => ({
    ...{ id, senderDid: people.me, text, isSelf: true, sender: 'me', status, time: '09:00' },
  });

  /** Opens a chat with an unfinished message or, if `isEdit` is true, with an unfinished edit of an earlier message. */
  async function compose(isEdit: boolean) {
    await openThread(about.friend);
    await app.evaluate(
      ({ store }, [did, editing]) => {
        store.set('drafts', { [did]: 'by the way' });
        // The composer edits a message, so that message has to be in the conversation, too.
        // Nothing here removes it again: opening this screen twice adds a second copy unless the
        // test restores the state.
        if (editing) store.set('conversations', (all) => ({ ...all, [did]: [...all[did]!, editing] }));
        // The message says "cofee!" and the composer "coffee!", so there is a real change to save.
        store.set('composer', { did, text: editing ? 'coffee!' : 'by the way', replyTo: null, editing });
      },
      [about.friend, isEdit ? ownMessage('cofee!', 'sent') : null] as const,
    );
    // The button's label tells whether the composer has taken up the edit: it is "save" for an
    // edit and "send" for a new message.
    const name = translate(isEdit ? 'common.save' : 'thread.send', {}, locale);
    await page.getByRole('button', { name, exact: true }).waitFor();
  }

  /**
   * Puts three entries into each list from which the user can remove entries. When a test removes the middle one, another one takes its
   * place, from above or below.
   */
  const fillLists = () =>
    app.evaluate(
      async ({ store, services: { scheduledMessages } }, [friend, waiting]) => {
        // Repeats the index 32 times to get three different ids: Eve's ends in 32 zeros, Fay's in
        // 32 ones, Gus's in 32 twos.
        const blocked = ['Eve', 'Fay', 'Gus'].map((name, at) => ({ did: `did:quor:${`${at}`.repeat(32)}`, name }));
        store.set('blockedPeers', blocked);
        store.set('conversations', (all) => {
          // Drops the entries of an earlier call, recognized by their text, before adding new
          // ones. So the list has three of them however often this runs.
          const rest = all[friend]!.filter(({ text }) => text !== waiting[0]!.text);
          return { ...all, [friend]: [...rest, ...waiting] };
        });
        // Scheduling adds to what is already there, so without this step a second call would leave
        // six messages. They are due in 86,400,000 ms, which is one day, so none is sent during
        // the test.
        await scheduledMessages.dropConversation(friend);
        for (const text of ['Happy birthday!', 'Many more!', 'And a cake!'])
          await scheduledMessages.schedule(friend, text, Date.now() + 86_400_000);
      },
      [about.friend, [1, 2, 3].map((at) => ownMessage(WAITING_TEXT, 'sending', Date.now() + at))] as const,
    );

  async function openSheet(name: SheetName, about: object) {
    const sheet = page.locator('[role=dialog], [role=alertdialog]');
    // The previous sheet must be gone before the new one is requested. Otherwise the wait at the
    // end could be satisfied by the old sheet.
    await set({ openSheets: [] });
    await sheet.first().waitFor({ state: 'detached' });
    await app.evaluate(
      ({ store }, [name, about]) => {
        // Files cannot be passed from the test into the page, so create one there.
        const files = [new File(['sea'], 'sea.mp4', { type: 'video/mp4' })];
        store.set('openSheets', [{ id: Date.now(), name, about: name === 'offerFiles' ? { ...about, files } : about }]);
      },
      [name, about] as const,
    );
    await sheet.first().waitFor();
  }

  // The order matters to callers that go through the list once. The sheets leave a call and a
  // meeting in the state, and the app lock stays on, so the plain screens come first and the lock
  // comes last.
  return [
    ...tabs.map((activeTab) => ({ name: activeTab, open: () => goHome().then(() => set({ activeTab })) })),
    ...(Object.keys(sections) as SettingsSectionId[]).map((settingsSection) => ({
      name: `settings ${settingsSection}`,
      async open() {
        await goHome();
        if (settingsSection === 'blocked') await fillLists();
        await set({ activeTab: 'profile', settingsSection });
        // The attribute is the same in both languages, so no translated heading is needed.
        await page.locator(`[data-settings-section="${settingsSection}"]`).waitFor();
      },
    })),
    { name: 'archived', open: () => goHome().then(() => set({ showArchived: true })) },
    { name: 'search', open: search },
    { name: 'thread', open: () => openThread(about.friend) },
    { name: 'text', open: () => compose(false) },
    { name: 'edit', open: () => compose(true) },
    { name: 'group', open: () => openThread(about.group) },
    ...Object.entries(everySheet(about)).map(([name, properties]) => ({
      name: `sheet ${name}`,
      async open() {
        // The call and meeting sheets get no data of their own in `everySheet`, so what they show
        // has to come from the state. It is set for the other sheets, too, which does not depend
        // on their order.
        await set(underway(about.friend, about.group, about.me) as Partial<AppState>);
        if (name === 'outbox' || name === 'scheduledQueue') await fillLists();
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

/**
 * Lists all screens that a user sees before an account is open, on a device where somebody has signed out. If the sign-in screen gets a new
 * form, add it here.
 */
export async function everySignInScreen(page: Page, locale: Locale): Promise<Screen[]> {
  const app = await appIn(page);
  // Taken once, when the list is built. That has to happen after signing out and before any opener
  // runs, because `start` clears localStorage.
  const kept = await page.evaluate(() => Object.entries(localStorage));
  /** Returns a text of the sign-in screen in the tested language. */
  const inGate = (text: keyof typeof gateTexts | keyof typeof vaultTexts) =>
    ({ ...gateTexts, ...vaultTexts })[text][locale === 'zh' ? 0 : 1];
  const button = (name: string) => page.getByRole('button', { name });

  /** Opens the sign-in screen or, if `isNew`, the welcome screen. */
  async function start(isNew: boolean) {
    await page.evaluate(
      ([kept, isNew]) => {
        // This also removes the stored language. The page is not reloaded, though, and the wait
        // below still expects the button's text in `locale`.
        localStorage.clear();
        if (!isNew) for (const [name, value] of kept) localStorage.setItem(name, value);
      },
      [kept, isNew] as const,
    );
    await app.evaluate(async ({ store }) => {
      store.set('openSheets', []);
      store.set('splashEntered', false);
      store.set('leaving', 'clearing');
      // Lets a frame pass between the two values of `leaving`. If they were set back to back, the
      // app might never render the first one.
      await new Promise(requestAnimationFrame);
      store.set('leaving', null);
    });
    await button(isNew ? translate('splash.createIdentity', {}, locale) : inGate('unlockLoginBtn')).waitFor();
  }
  // `create_pwd` continues from here, so this returns only when the name is reported as available.
  async function chooseName() {
    await button(inGate('createNewAccount')).click();
    await page.getByLabel(inGate('quorIdLabel')).fill('new_here');
    await page.getByText(inGate('quorIdAvailable')).waitFor();
  }
  // The compiler reports a form that is missing here, because the record must have an entry for
  // each `GateMode`.
  const forms: Record<GateMode, () => Promise<void>> = {
    // Nothing to do: `start(false)` already ends on this form.
    async unlock() {},
    create_account: chooseName,
    async create_pwd() {
      await chooseName();
      await button(inGate('nextPassword')).click();
      // The password is typed but not submitted, so the form stays open for the test.
      await page.getByLabel(translate('vault.passwordLabel', {}, locale)).fill('short');
    },
    restore: () => button(translate('vault.switchAccountOrRestore', {}, locale)).click(),
  };
  return [
    { name: 'welcome', open: () => start(true) },
    ...Object.entries(forms).map(([name, open]) => ({ name, open: () => start(false).then(open) })),
    {
      name: 'restore by words',
      async open() {
        await start(false);
        await forms.restore();
        await button(inGate('openLegacy')).click();
      },
    },
    {
      name: 'move face to face',
      async open() {
        await start(false);
        await app.evaluate(({ store }) =>
          store.set('openSheets', [
            { id: Date.now(), name: 'faceToFace', about: { scanned: 'halvex-sync://v1/pair' } },
          ]),
        );
        await page.getByRole('dialog').waitFor();
      },
    },
    {
      name: 'restore by file',
      async open() {
        await start(false);
        await forms.restore();
        // Start waiting before the click, because the event could otherwise fire unnoticed. The
        // promise is awaited only after the click.
        const chooser = page.waitForEvent('filechooser');
        await button(inGate('fileCardTitle')).click();
        const name = 'halvex-transfer-friends-0a1b2c3d-1790000000000.json';
        // The opener stops at the password field and submits nothing, so an empty JSON object is
        // enough as content.
        await (await chooser).setFiles({ name, mimeType: 'application/json', buffer: Buffer.from('{}') });
        await page.getByLabel(inGate('filePassword')).waitFor();
      },
    },
  ];
}
