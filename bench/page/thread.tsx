/** Runs in a browser page: opens and closes conversations of 1,000 messages. */
import { createRoot } from 'react-dom/client';
import type { ChatMessage, GroupRecord } from '../../src/foundation/records';
import { openSheet } from '../../src/foundation/sheets';
import { serializeMediaDescriptor } from '../../src/protocol/media';
import { createLiveThread, LiveThreadScreen } from '../../src/thread/testing/LiveThread';
import { BEA, CAL, GROUP_DID, ME, message } from '../../src/thread/testing/ThreadFixture';
import { painted } from './painted';

const DEE = `did:quor:${'d4'.repeat(16)}`;
const TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE = 1_767_254_400_000;
const SAMPLE_TEXTS_FOR_TEST_MESSAGES = [
  'On my way',
  '好的，没问题 👌',
  'See https://example.com/trails/ridge?from=station, it is about 12 km and takes us four hours with breaks.',
  'The weather should clear up around ten, but take something warm with you. 山上会很冷，别忘了带手套和热茶。',
  '😂',
];

const messages: ChatMessage[] = Array.from({ length: 1_000 }, (_, i) =>
  message(
    TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE + i * 90_000,
    SAMPLE_TEXTS_FOR_TEST_MESSAGES[(i * 7) % SAMPLE_TEXTS_FOR_TEST_MESSAGES.length]!,
    {
      isSelf: i % 5 > 2,
      reactions: i % 9 ? undefined : [{ emoji: '👍', dids: [BEA] }],
    },
  ),
);

/** Photos in the size to which the app scales them before it sends them. */
const photos = Array.from({ length: 200 }, (_, i) => ({
  ...({ type: 'media_v1', cid: `photo ${i}`, mime: 'image/jpeg', size: 1, name: 'a.jpg', key: 'k', iv: 'i' } as const),
  ...{ w: 960, h: 1_280 },
}));
const photoThread = messages.map((row, i) => {
  const photo = photos[i - messages.length + photos.length];
  return photo ? { ...row, text: serializeMediaDescriptor(photo) } : row;
});

/** The largest group that is possible. Every fifth member is a friend, and all members have read the user's messages. */
const members = Array.from({ length: 199 }, (_, i) => `did:quor:${(i + 1).toString(16).padStart(32, '0')}`);
const groupThread = messages.map((row, i) =>
  row.isSelf ? { ...row, readByDids: members } : { ...row, senderDid: members[(i * 13) % members.length]! },
);
const everybody: GroupRecord = {
  id: GROUP_DID,
  name: 'Everybody',
  members: [ME, ...members],
  createdBy: ME,
  createdAt: TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE,
  bannedDids: [],
  protocolVersion: 1,
  epoch: 1,
  muteAll: false,
};

const thread = createLiveThread({
  contacts: [
    { did: BEA, name: 'Beatrice' },
    { did: CAL, name: 'Cal' },
    { did: DEE, name: 'Dee' },
    { did: GROUP_DID, name: 'Everybody', isGroup: true, memberDids: everybody.members },
    ...members.filter((_, i) => i % 5 === 0).map((did, i) => ({ did, name: `Friend ${i}` })),
  ],
  groups: [everybody],
  nicknames: Object.fromEntries(members.map((did, i) => [did, `Member ${i}`])),
  conversations: { [BEA]: messages, [DEE]: photoThread, [GROUP_DID]: groupThread },
});
const { openThread } = thread.services.threads;

async function takePhoto(): Promise<Blob> {
  const canvas = new OffscreenCanvas(960, 1_280);
  const pen = canvas.getContext('2d')!;
  for (let i = 0; i < 3_000; i++) {
    pen.fillStyle = `hsl(${(i * 37) % 360}, 60%, 50%)`;
    pen.fillRect((i * 211) % 960, (i * 173) % 1_280, 90, 60);
  }
  return canvas.convertToBlob({ type: 'image/jpeg', quality: 0.82 });
}

/** True when all photos in the visible part of the chat have loaded. */
function arePhotosShown(): boolean {
  const log = document.querySelector('[role=log]')!;
  const { top, bottom } = log.getBoundingClientRect();
  return [...log.querySelectorAll('[data-msg-id]')]
    .filter((row) => row.getBoundingClientRect().bottom > top && row.getBoundingClientRect().top < bottom)
    .every((row) => row.querySelector('img')?.complete);
}

let frames = 0;
function count() {
  frames++;
  requestAnimationFrame(count);
}

const page = {
  firstId: TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE,
  leave: () => openThread(CAL),
  /** Opens the chat, and scrolls to a message if one is given. */
  async open(focusMsgId?: number) {
    openThread(BEA, { focusMsgId });
    await painted();
  },
  async openGroup() {
    openThread(GROUP_DID);
    await painted();
  },
  /** Opens the group's info sheet. Returns the milliseconds until it shows the first members. */
  async openGroupInfo(): Promise<number> {
    const openedAt = performance.now();
    openSheet(thread.store, 'groupInfo', { groupId: GROUP_DID });
    while (!document.querySelector('[role=dialog] li')) await painted();
    await painted();
    return performance.now() - openedAt;
  },
  closeSheets: () => thread.store.set('openSheets', []),
  /** Stores all photos of the chat on this device. */
  async keepPhotos() {
    const content = await takePhoto();
    for (const photo of photos) await thread.services.mediaCache.put(photo, content);
  },
  /** Opens the chat with photos while none of them is in memory. Returns how many milliseconds after the chat its visible photos show. */
  async openPhotos(): Promise<number> {
    thread.services.shownMedia.clear();
    openThread(DEE);
    await painted();
    const openedAt = performance.now();
    while (!arePhotosShown()) await painted();
    return performance.now() - openedAt;
  },
  /** How many frames the page has drawn since it was loaded. */
  frames: () => frames,
};
export type ThreadBenchPage = typeof page;
Object.assign(globalThis, { threadBench: page });
count();

openThread(CAL);
const root = document.getElementById('root');
if (root) createRoot(root).render(<LiveThreadScreen thread={thread} />);
