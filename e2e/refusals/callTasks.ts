/*
 * Plays both ends of a call, with the user in one page and the friend in another, and compares the
 * call phase in the two stores. `call` dials and hands over to `isAnswered`, which accepts on the
 * other side and waits until both agree. `hangUp` ends each case, so that no call is left on
 * either side.
 */
import type { Page } from 'playwright';
import { appIn } from '../appInPage';
import { eventually } from '../eventually';
import { openThread } from '../steps';
import type { Person } from '../testApp';
import { type About, press, type Tasks } from './task';

/**
 * A store without `callUi` counts as 'over', so a call that never began looks like one that has
 * ended.
 */
const phaseOn = async (page: Page) => (await appIn(page)).evaluate(({ store }) => store.get().callUi?.phase ?? 'over');

/** Accepts the call if it arrives. Returns true when both people are connected, or false when the call is over for both. */
async function isAnswered(caller: Page, called: Page): Promise<boolean> {
  const accept = called.getByRole('button', { name: 'Accept' });
  return eventually(async () => {
    // The button can vanish between the check and the click if the call ends. A failed click is
    // therefore ignored, and the phases below decide.
    if (await accept.isVisible()) await accept.click({ timeout: 1_000 }).catch(() => undefined);
    const [one, other] = await Promise.all([phaseOn(caller), phaseOn(called)]);
    // Differing phases are not a result yet: 'connected' here and 'over' there throws, while
    // 'over' on both sides returns false.
    if (one !== other || !['connected', 'over'].includes(one))
      throw new Error(`Here the call is ${one}, there ${other}`);
    return one === 'connected';
  });
}

/** Starts a call. If it fails, the chat shows a notice. */
async function call(page: Page, friend: Person, kind: 'Voice' | 'Video'): Promise<void> {
  await openThread(page, friend.name);
  const notes = page.getByRole('log').getByText(/ call|microphone|Not connected/);
  await notes.first().or(page.getByLabel('Message…')).first().waitFor();
  // Notices of earlier calls stay in the chat, so only a higher count proves a new one: with 2
  // before, a third must appear.
  const before = await notes.count();
  await press(page, `${kind} call`);
  if (await isAnswered(page, friend.page)) return;
  await eventually(async () => {
    if ((await notes.count()) <= before) throw new Error('Nothing is said of a call that did not come about');
  });
}

async function hangUp(page: Page, { friend }: About): Promise<void> {
  if ((await phaseOn(page)) === 'connected') await press(page, 'End');
  await eventually(async () => {
    for (const side of [page, friend.page])
      if ((await phaseOn(side)) !== 'over')
        throw new Error(`The call goes on for ${side === page ? 'one' : 'the other'}`);
  });
}

export const callTasks: Tasks = {
  'call a friend': {
    act: (page, { friend }) => call(page, friend, 'Voice'),
    end: hangUp,
    without: 'microphone',
    refusal: 'No access to camera or microphone',
  },
  'answer a call': {
    async prepare(page, { friend }) {
      await openThread(page, friend.name);
      await (await appIn(friend.page)).evaluate(({ store, services }) => {
        const { did } = store.get().contacts.find(({ isGroup }) => !isGroup)!;
        // `void` drops the promise, so `evaluate` returns without waiting for the outcome of the
        // call.
        void services.calls.startOutgoing(did, 'video');
      });
      await page.getByRole('button', { name: 'Accept' }).waitFor();
    },
    // The friend is the caller here, so the arguments are swapped; `isAnswered` looks for "Accept"
    // on its second page.
    act: (page, { friend }) => isAnswered(friend.page, page),
    end: hangUp,
    without: 'the camera, in use elsewhere',
    refusal: 'The camera or microphone is in use or cannot be opened',
  },
  'share the screen': {
    prepare: (page, { friend }) => call(page, friend, 'Video'),
    async act(page) {
      await press(page, 'Camera off');
      await press(page, 'Camera on');
      await press(page, 'Share Screen');
    },
    end: hangUp,
    done: 'Stop Sharing',
    without: 'the screen, which cannot be read',
    refusal: 'Failed to start screen sharing',
  },
};
