/*
 * Runs the real sheet in a browser, with a real store and fake services, and operates it by
 * clicks, keys and a fake camera. Each test calls `open`, which takes an earlier verification and
 * the answers to requests for the safety number. It returns the store and the list of renewed
 * sessions, which the tests examine afterwards. The hooks around each test create a fresh React
 * root and remove it again.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AppContext, type AppState, createStore, type Services } from '../foundation/app';
import { LocaleProvider } from '../foundation/LocaleProvider';
import type { VerifiedPeer } from '../foundation/records';
import { addTexts } from '../foundation/texts/catalogs';
import { setLocale } from '../foundation/translate';
import { emptyMessagingState } from '../messaging/state';
import { createOverlays, OverlayRoot } from '../ui';
import { accessibilityFaults } from '../ui/testing/accessibilityFaults';
import { showToCamera } from '../ui/testing/fakeCamera';
import { SafetyNumberSheet } from './SafetyNumberSheet';
import { safetyTexts } from './texts';

// The texts must be registered before the sheet is rendered, because the tests find its buttons by
// their English names.
addTexts({ safety: safetyTexts });

const BEA = `did:quor:${'b2'.repeat(16)}`;
const SAFETY_NUMBER = '11111 22222 33333 44444 55555 66666 77777 88888 99999 00000 12345 67890';
/**
 * The form in which a verified number is stored: 12 groups of 5 digits become 60 digits in a row.
 */
const SAFETY_NUMBER_WITHOUT_SPACES = SAFETY_NUMBER.replaceAll(' ', '');

let root: Root;
beforeEach(() => {
  setLocale('en');
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  // Unmounts before the page is emptied, so that React can clean up while its nodes still exist.
  root.unmount();
  document.body.replaceChildren();
});

function open({
  verified = undefined as VerifiedPeer | undefined,
  answers = [SAFETY_NUMBER] as (string | Error)[],
} = {}) {
  // Holds only part of the app's state, hence the cast. If the sheet comes to read another field,
  // it must be added here.
  const store = createStore({
    ...emptyMessagingState,
    contacts: [{ did: BEA, name: 'Beatrice' }],
    verifiedPeers: verified ? { [BEA]: verified } : {},
  } as unknown as AppState);
  const overlays = createOverlays();
  const reset: string[] = [];
  // Saving and clearing a verification do nothing here, so the tests look at the store instead.
  // The gateway is never ready, which stands for a missing connection.
  const services = {
    overlays,
    historyStore: { saveVerified: async () => {}, clearVerified: async () => {}, canAutoReset: async () => true },
    sessionRecovery: { renewSession: async (did: string) => void reset.push(did) },
    session: {
      gateway: { isReady: () => false },
      crypto: {
        async safetyNumber() {
          // Each request uses up one answer. An `Error` is thrown, and so is the undefined that an
          // empty list gives, so a test must supply as many answers as the sheet makes requests.
          const answer = answers.shift();
          if (typeof answer !== 'string') throw answer;
          return answer;
        },
      },
    },
  } as unknown as Services;
  root.render(
    <LocaleProvider>
      <AppContext value={{ store, services }}>
        <OverlayRoot overlays={overlays}>
          <SafetyNumberSheet did={BEA} onClose={() => root.render(null)} />
        </OverlayRoot>
      </AppContext>
    </LocaleProvider>,
  );
  return { store, reset };
}

const button = (name: string) => page.getByRole('button', { name });

test('a contact whose safety number changed is no longer verified, and the user is warned', async () => {
  // `replace` with a string changes only the first match, so the stored number begins with 71111
  // instead of 11111 and differs in a single digit.
  const { store } = open({ verified: { digits: SAFETY_NUMBER_WITHOUT_SPACES.replace('1', '7'), verifiedAt: 1 } });
  await expect.element(page.getByRole('alert')).toHaveTextContent('Safety number changed');
  expect(store.get().verifiedPeers).toEqual({});
  // Nothing has been typed or ticked yet, so the new number cannot be confirmed at once.
  await expect.element(button('Mark as verified')).toBeDisabled();
});

test('a user who compared the safety number by eye can confirm it by keyboard', async () => {
  // The first request fails and brings up the retry button; the second one gets the number.
  const { store } = open({ answers: [new Error('PREKEY_NETWORK'), SAFETY_NUMBER] });
  await button('Retry').click();
  await expect.element(page.getByText(SAFETY_NUMBER)).toBeVisible();
  // Both themes are checked, because faults such as low contrast depend on the colours.
  for (const theme of ['dark', 'light']) {
    document.documentElement.dataset.theme = theme;
    expect(await accessibilityFaults(), theme).toEqual([]);
  }

  await page.getByRole('checkbox').click();
  // The click left the focus on the checkbox, so Tab reaches the confirm button and Enter presses
  // it. The next line then checks that the button keeps the focus once its name has changed.
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(button('Verified')).toHaveFocus();
  expect(store.get().verifiedPeers[BEA]?.digits).toBe(SAFETY_NUMBER_WITHOUT_SPACES);
});

test("the safety number can be compared by scanning the other device's QR code", async () => {
  const { store } = open();
  // The code must be in front of the fake camera before the scanner opens. It carries the prefix,
  // which the comparison has to accept.
  showToCamera(`hv-sn:v1:${SAFETY_NUMBER_WITHOUT_SPACES}`);
  await button('Scan to compare').click();
  await button('Confirm match').click();
  expect(store.get().verifiedPeers[BEA]?.digits).toBe(SAFETY_NUMBER_WITHOUT_SPACES);
});

test('without a connection, the user cannot reset the encrypted session, and the sheet for the safety number says why', async () => {
  const { reset } = open();
  await button('Re-calibrate Private Channel').click();
  // The user agrees in the dialog, so it is the missing connection that stops the reset. The empty
  // list below shows that `renewSession` was not reached.
  await button('Confirm reconnect').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not connected');
  expect(reset).toEqual([]);
});
