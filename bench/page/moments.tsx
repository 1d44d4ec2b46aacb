/** Runs in a browser page: shows a full feed, and receives posts of friends. */
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { AppContext, type Services } from '../../src/foundation/app';
import { LocaleProvider } from '../../src/foundation/LocaleProvider';
import type { MediaDescriptor } from '../../src/foundation/records';
import { addTexts } from '../../src/foundation/texts/catalogs';
import { sessionTexts } from '../../src/foundation/texts/sessionTexts';
import { ME, person } from '../../src/messaging/testing/fixtures';
import { MomentsShell } from '../../src/moments/feed/MomentsShell';
import { createMomentsStore } from '../../src/moments/momentsStore';
import { momentsTexts } from '../../src/moments/texts';
import type { MomentPost } from '../../src/protocol/moments';
import { shellStore } from '../../src/shell/testing/shellStore';
import { createOverlays, createShownMedia, OverlayRoot } from '../../src/ui';
import { painted } from './painted';

/**
 * Writes 300 posts to local storage, starts a moments store, and renders a feed that stays hidden
 * until open() is called. Storage is filled before the store is created, because nothing else here
 * hands those posts over. takeAnswer() goes straight to the store and therefore works whether or
 * not the feed is visible. Feed passes its state setter out through `show`, which lets the methods
 * of `page` control it from outside React.
 */
const TIME_OF_FIRST_TEST_POST = 1_767_254_400_000;
const FRIENDS_IN_TEST_ACCOUNT = 50;
const POSTS_IN_TEST_FEED = 300;

const didOf = (friend: number) => `did:quor:${friend.toString(16).padStart(32, '0')}`;
/**
 * Only `cid` and `name` differ between photos. All share one key and iv, which is enough here
 * because load() returns the same picture for every request.
 */
const photo = (name: string): MediaDescriptor => ({
  ...{ type: 'media_v1', cid: name.padStart(64, '0'), mime: 'image/jpeg', size: 90_000, name: `${name}.jpg` },
  ...{ key: 'a'.repeat(64), iv: 'b'.repeat(24), w: 1_280, h: 960 },
});
/**
 * Authors repeat after 50 posts, and the likes and comments come from the friends that follow the
 * author. Post 49 is by friend 49 and has likes from friends 0, 1 and 2. A higher number means a
 * later post, by one millisecond each.
 */
const post = (i: number): MomentPost => ({
  id: `mom_${TIME_OF_FIRST_TEST_POST + i}_abcde`,
  authorDid: didOf(i % FRIENDS_IN_TEST_ACCOUNT),
  authorName: `Friend ${i % FRIENDS_IN_TEST_ACCOUNT}`,
  text: `Day ${i} at the lake, and the water was still warm`,
  images: [0, 1, 2].map((n) => photo(`${i}-${n}`)),
  visibility: 'all',
  likes: [1, 2, 3].map((n) => ({
    did: didOf((i + n) % FRIENDS_IN_TEST_ACCOUNT),
    name: 'Friend',
    createdAt: TIME_OF_FIRST_TEST_POST + i,
  })),
  comments: [1, 2].map((n) => ({
    id: `cmt_${i}_${n}`,
    authorDid: didOf((i + n) % FRIENDS_IN_TEST_ACCOUNT),
    authorName: 'Friend',
    text: 'Next time I come along',
    createdAt: TIME_OF_FIRST_TEST_POST + i,
  })),
  createdAt: TIME_OF_FIRST_TEST_POST + i,
});

// The newest post comes first: index 0 holds post 299, and the last index holds post 0.
localStorage.setItem(
  'halvex_moments_posts_v1',
  JSON.stringify(Array.from({ length: POSTS_IN_TEST_FEED }, (_, i) => post(POSTS_IN_TEST_FEED - 1 - i))),
);

let asked = 0;
/**
 * Does nothing until Feed has rendered for the first time and put its setter here.
 */
let show = (_: boolean) => {};
const picture = new OffscreenCanvas(64, 48);
picture.getContext('2d')?.fillRect(0, 0, 64, 48);
/**
 * The promise is kept and shared, so the picture is encoded once and not again for each photo.
 */
const content = picture.convertToBlob();

const store = shellStore({
  gatewayStatus: 'ok',
  contacts: Array.from({ length: FRIENDS_IN_TEST_ACCOUNT }, (_, i) => person(didOf(i), `Friend ${i}`)),
});
const momentsStore = createMomentsStore({ store, now: Date.now });
const services = {
  overlays: createOverlays(),
  momentsStore,
  momentsActions: { requestMomentsSync: () => false },
  shownMedia: createShownMedia({
    load() {
      // Counts requests when they start, so photosAsked() includes photos that have not finished
      // loading.
      asked++;
      return content;
    },
  }),
} as unknown as Services;
addTexts({ ...sessionTexts, moments: momentsTexts });
momentsStore.start();

const page = {
  async open(): Promise<void> {
    show(true);
    // The feed counts as open when its first post is in the document. The further wait lets that
    // state reach the screen before the measurement ends.
    while (!document.querySelector('article')) await painted();
    await painted();
  },
  close: () => show(false),
  photosAsked: () => asked,
  /** Receives 20 posts of a friend. */
  async takeAnswer(round: number): Promise<void> {
    const sender = { did: didOf(round), name: `Friend ${round}` };
    // Numbers continue after the stored feed: round 2 makes posts 340 to 359. The ids overlap
    // neither with posts 0 to 299 nor with another round. The author is replaced so that all 20
    // posts belong to the friend who sends them.
    const posts = Array.from({ length: 20 }, (_, i) => ({
      ...post(POSTS_IN_TEST_FEED + round * 20 + i),
      authorDid: sender.did,
    }));
    await momentsStore.applyRemoteEvent(
      { kind: 'moments', action: 'sync_resp', posts, at: Date.now() },
      { sender, me: ME, at: Date.now() },
    );
  },
};
export type MomentsBenchPage = typeof page;
Object.assign(globalThis, { momentsBench: page });

function Feed() {
  const [isOpen, setOpen] = useState(false);
  // React keeps this setter the same for the life of the component, so assigning it at every
  // render changes nothing after the first.
  show = setOpen;
  return isOpen && <MomentsShell onClose={() => setOpen(false)} />;
}

const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <LocaleProvider>
      <AppContext value={{ store, services }}>
        <OverlayRoot overlays={services.overlays}>
          <Feed />
        </OverlayRoot>
      </AppContext>
    </LocaleProvider>,
  );
