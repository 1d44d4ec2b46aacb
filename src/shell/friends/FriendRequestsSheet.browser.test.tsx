import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test } from 'vitest';
import { page } from 'vitest/browser';
import { AppContext, type Services } from '../../foundation/app';
import { LocaleProvider } from '../../foundation/LocaleProvider';
import type { FriendRequest } from '../../foundation/records';
import { setLocale } from '../../foundation/translate';
import { removeFriendRequest } from '../../messaging/contacts/friendRequests';
import { createOverlays, OverlayRoot } from '../../ui';
import { enableAnimations } from '../../ui/testing/enableAnimations';
import { shellStore } from '../testing/shellStore';
import { FriendRequestsSheet } from './FriendRequestsSheet';

await enableAnimations();

const from = (digit: string, name: string): FriendRequest => ({
  ...{ did: `did:quor:${digit.repeat(32)}`, name, avatarEmoji: '🙂', direction: 'in', status: 'pending', ts: 0 },
});

function open(friendReqs: readonly FriendRequest[]) {
  setLocale('en');
  const store = shellStore({ friendReqs });
  const services = {
    quorIdService: { lookupQuorIdByDid: () => null, lookupQuorIdByDidRemote: async () => null },
    friendActions: { declineFriend: (did: string) => store.set('friendReqs', (all) => removeFriendRequest(all, did)) },
  } as unknown as Services;
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => root.unmount());
  root.render(
    <AppContext value={{ store, services }}>
      <LocaleProvider>
        <OverlayRoot overlays={createOverlays()}>
          <FriendRequestsSheet onClose={() => {}} />
        </OverlayRoot>
      </LocaleProvider>
    </AppContext>,
  );
  return store;
}

test('a friend request made offline first says that it will be sent later, and once it is sent, that it waits for an answer', async () => {
  const asked = { ...from('1', 'Ann'), direction: 'out' } as const;
  const store = open([{ ...asked, unsent: true }]);
  await page.getByText('Saved — will send when online').findElement();
  store.set('friendReqs', [asked]);
  await page.getByText('Waiting for acceptance').findElement();
});

test('a new friend request does not move the other requests in the list, and a double tap on Decline declines only one of them', async () => {
  const store = open([from('1', 'Ann'), from('2', 'Bea'), from('3', 'Cal')]);
  const decline = page.getByRole('button', { name: 'Decline' });
  await expect.poll(() => decline.elements().length).toBe(3);
  const settle = () => Promise.all(document.getAnimations().map((animation) => animation.finish()));
  const placeOf = (name: string) => Math.round(page.getByText(name).element().getBoundingClientRect().top);
  // Wait until the sheet is in view. It slides in from below the window, and that may not have started yet.
  await expect.poll(() => settle().then(() => placeOf('Ann'))).toBeLessThan(innerHeight);
  const before = ['Ann', 'Bea', 'Cal'].map(placeOf);
  flushSync(() => store.set('friendReqs', (all) => [...all, from('4', 'Dee')]));
  expect(page.getByText('Dee').elements()).toHaveLength(1);
  expect(['Ann', 'Bea', 'Cal'].map(placeOf)).toEqual(before);

  await settle();
  const { left, top } = decline.last().element().getBoundingClientRect();
  const tap = () => flushSync(() => (document.elementFromPoint(left + 9, top + 9) as HTMLElement).click());
  tap();
  tap();
  expect(store.get().friendReqs.map(({ name }) => name)).toEqual(['Bea', 'Cal', 'Dee']);
});
