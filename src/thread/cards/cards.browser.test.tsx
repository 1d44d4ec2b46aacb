/*
 * Renders message cards in a real browser inside a whole thread and checks what the user sees and
 * can do. Each test passes encoded message texts to one helper, which draws them as a conversation
 * with Beatrice and returns the fixture. Tests then read the text of the bubbles, click, or change
 * the store and wait for the cards to follow. Service calls are recorded in the fixture instead of
 * being carried out, so a test can compare the exact list.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import type { ChatMessage, Did } from '../../foundation/records';
import { addTexts } from '../../foundation/texts/catalogs';
import { setLocale } from '../../foundation/translate';
import { p2pFileTexts } from '../../messaging/files/texts';
import type { TransferProgress } from '../../messaging/files/transferProgress';
import { type FileManifest, fileIdOf } from '../../protocol/fileOffer';
import {
  encodeCardBody,
  encodeLocationBody,
  encodeP2pFileOffer,
  parseStructuredBody,
  type RedPacketBody,
} from '../../protocol/structuredBody';
import { doubleClick } from '../../ui/testing/doubleClick';
import { MONEY_TRANSFER_MESSAGE, RED_PACKET_MESSAGE } from '../testing/everyRow';
import { BEA, CAL, createThreadFixture, GROUP_DID, ME, message, ThreadFixture } from '../testing/ThreadFixture';
import { RedPacketStore } from './RedPacketStore';

/**
 * Months count from zero, so this is noon on 5 January 2026, local time.
 */
const NOON = new Date(2026, 0, 5, 12).getTime();
const DAN = `did:quor:${'da'.repeat(16)}`;

let root: Root;
beforeEach(() => {
  // The expectations below compare English texts.
  setLocale('en');
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
});

/**
 * Plain texts become messages one minute apart, in the given order. Ready-made messages pass
 * unchanged, for tests that need other properties such as `isSelf`.
 */
function show(...texts: (string | ChatMessage)[]) {
  const messages = texts.map((text, i) => (typeof text === 'string' ? message(NOON + i * 6e4, text) : text));
  const fixture = createThreadFixture({ conversations: { [BEA]: messages } });
  Object.assign(fixture.services, { friendActions: { sendFriendRequest: fixture.record('ask') } });
  root.render(<ThreadFixture fixture={fixture} did={BEA} />);
  return fixture;
}
/**
 * The text of neighbouring elements is joined without spaces, which is why expectations contain
 * runs such as "0.00000Open in maps".
 */
const bubbles = () => [...document.querySelectorAll('[data-bubble]')].map((bubble) => bubble.textContent);

// Covers a card without a label and one with a label. 12.6 metres is rounded to 13, and
// coordinates are padded to five decimals.
test('a shared location shows its coordinates and accuracy, and opens in a map', async () => {
  const { store } = show(
    encodeLocationBody({ lat: 31.2304, lon: 121.4737, accuracyM: 12.6 }),
    encodeLocationBody({ lat: -5, lon: 0, label: 'Harbour' }),
  );
  await expect.element(page.getByText('31.23040, 121.47370 · ±13m')).toBeVisible();
  expect(bubbles()[1]).toContain('Harbour-5.00000, 0.00000Open in maps');
  await page.getByRole('button', { name: 'Open in maps' }).first().click();
  // The button only asks the store to open the sheet, with the shared place attached.
  expect(store.get().openSheets).toMatchObject([{ name: 'maps', about: { place: { lat: 31.2304 } } }]);
});

test('a contact card offers to send a friend request, but adds no friend by itself', async () => {
  const card = (did: Did) => encodeCardBody({ did, nickname: 'Dan' });
  // In order: a stranger, a contact, the user, a group, and a card that the user sent. Only the
  // first two get an offer or a note.
  const { store, calls } = show(
    card(DAN),
    card(CAL),
    card(ME),
    card(GROUP_DID),
    message(NOON + 9e6, card(DAN), { isSelf: true }),
  );
  // Rendering finishes later than the call that starts it, so the bubbles are polled before they
  // are read.
  await expect.poll(() => bubbles().length).toBe(5);
  const offers = bubbles().map((text) => text?.match(/Add friend|Already a contact/)?.[0]);
  expect(offers).toEqual(['Add friend', 'Already a contact', undefined, undefined, undefined]);
  await page.getByRole('button', { name: 'Add friend' }).click();
  expect(calls).toEqual([['ask', DAN, 'Dan', 'chat']]);

  const asked = { did: DAN, name: 'Dan', avatarEmoji: '', direction: 'out', status: 'pending', ts: NOON } as const;
  store.set('friendReqs', [asked]);
  await expect.poll(() => bubbles()[0]).toContain('Waiting for acceptance');
  // A pending request outranks the contact entry, so the card keeps waiting. It shows the contact
  // only after the request is gone.
  store.set('contacts', (all) => [...all, { did: DAN, name: 'Dan' }]);
  await expect.poll(() => bubbles()[0]).toContain('Waiting for acceptance');
  store.set('friendReqs', []);
  await expect.poll(() => bubbles()[0]).toContain('Already a contact');
  await expect.element(page.getByRole('button', { name: 'Add friend' })).not.toBeInTheDocument();
});

test('if another person’s message says that the user took a red packet (gift of money), the chat says that this person took it', async () => {
  // The body names the user as claimer, but the message comes from Beatrice. The text must name
  // her, because anybody can write any claimer into a message.
  const claim = { type: 'red_packet_claim_v1', packetId: 'p', claimerDid: ME, amount: 9, senderName: 'Dan' };
  show(JSON.stringify(claim));
  await expect.element(page.getByText("🧧 Beatrice claimed Dan's red packet")).toBeVisible();
});

test('a message about money only says what its sender claims, and has no button to accept it', async () => {
  // A negative amount yields no amount text, so the third card must not mention USDT. The plain
  // message at the end keeps the lock icon away from the money cards.
  show(MONEY_TRANSFER_MESSAGE, RED_PACKET_MESSAGE, MONEY_TRANSFER_MESSAGE.replace('5000', '-1'), 'and so on');
  await expect.poll(() => bubbles().length).toBe(4);
  const [transfer, packet, nonsense] = bubbles();
  expect(transfer).toMatch(/5,000 USDTFor the ticketsBeatrice claims .* no wallet/);
  expect(packet).toMatch(/Lucky red packet · 88\.8 USDTBeatrice claims .* no wallet/);
  expect(nonsense).not.toContain('USDT');
  // The only button in these messages is the lock icon below the last one, which shows how it was encrypted.
  expect(document.querySelectorAll('[data-bubble] :is(a, button)')).toHaveLength(1);
});

test('a red packet (gift of money) keeps its stored amount, even if a later message claims another one', async () => {
  // The packet is stored first with 88.8. The message shown afterwards has the same id but says
  // 9999, and the stored record wins.
  RedPacketStore.initFromStructuredPacket(parseStructuredBody(RED_PACKET_MESSAGE) as RedPacketBody);
  show(RED_PACKET_MESSAGE.replace('88.8', '9999'));
  await expect.element(page.getByText('Lucky red packet · 88.8 USDT')).toBeVisible();
  // Local storage outlives the unmounted page, so the packet is removed for later tests.
  localStorage.clear();
});

test('a double click on an offered file starts only one download, and another double click saves the file only once', async () => {
  addTexts({ p2pFile: p2pFileTexts });
  const fileChecksum = '0'.repeat(64);
  // The id is built from the same size and checksum that the manifest states, and 9 bytes fit into
  // a single chunk.
  const manifest: FileManifest = {
    ...{ fileId: fileIdOf(9, fileChecksum), fileName: 'plan.pdf', fileSize: 9, mimeType: '', fileChecksum },
    ...{ chunkSize: 65_536, totalChunks: 1, encryptionKeyHex: fileChecksum },
    ...{ senderDid: BEA, senderNickname: 'Beatrice', createdAt: NOON },
  };
  const { store, services, calls, record } = show(encodeP2pFileOffer(manifest));
  // Sets the transfer's status directly in the store, so the card passes through its states
  // without any real transfer.
  const turn = (status: TransferProgress['status']) =>
    store.set('fileTransfers', {
      [manifest.fileId]: { fileId: manifest.fileId, status, percent: 0 } as TransferProgress,
    });
  const fileTransfers = {
    // Changes the status at once, so the receive button gives way to the pause button between the
    // two clicks. A second click that landed there would be recorded as "pause".
    startOrResumeDownload: () => turn('transferring'),
    pauseTransfer: record('pause'),
    save: async () => record('save')(),
  };
  Object.assign(services, { fileTransfers });
  const receive = page.getByRole('button', { name: 'Receive and save' });
  await expect.element(receive).toBeVisible();
  await doubleClick(receive);
  // Focus has to move to the button that replaces the pressed one, or keyboard users would lose
  // their place.
  await expect.element(page.getByRole('button', { name: 'Pause' })).toHaveFocus();
  turn('assembling');
  turn('completed');
  const open = page.getByRole('button', { name: 'Received' });
  await expect.element(open).toHaveFocus();
  await doubleClick(open);
  // One entry proves both halves: no click reached the pause button, and the second double click
  // saved once.
  expect(calls).toEqual([['save']]);
});
