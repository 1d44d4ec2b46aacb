import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createVersionCheck } from './versionCheck';
import { isNewerVersion, readVersionRecord, type VersionRecord } from './versionRecord';

const BUILT = 1_796_605_948_253;
const MINUTE = 60_000;
const build = (version: string, buildTime = BUILT, name = '') =>
  readVersionRecord({ version, buildTime, build: name })!;
const own = build('2.1.49-vell', BUILT, 'fern');

beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

test.each<[remote: VersionRecord, isNewer: boolean, why?: string]>([
  [build('2.1.49-vell', BUILT + 10_000), false],
  [build('2.1.49-vell', BUILT + 10_001), true],
  [build('2.1.49', BUILT + 10_001), true],
  // Another gateway built the same sources later.
  [build('2.1.49-vell', BUILT + MINUTE, 'fern'), false],
  [build('2.1.49', 0), false],
  [build('v2.1.50'), true],
  [build('2.2'), true],
  [build('2.1.49-vell-r2'), true],
  [build('2.1.49-Patch3', BUILT - MINUTE), true],
  [build('2.1.48-r9', BUILT + MINUTE), false],
  [build('10.0'), true],
])('%o is newer than 2.1.49-vell: %s', (remote, isNewer) => {
  expect(isNewerVersion(remote, own)).toBe(isNewer);
});

function checker() {
  let now = 0;
  let answer: () => Response = () => Response.json(own);
  const asked: string[] = [];
  /** The builds on their way to the device, and what lets each arrive or fail. */
  const coming = new Map<VersionRecord, (isHere: boolean) => void>();
  const check = createVersionCheck({
    build: own,
    fetchBuild: (record) => new Promise((resolve) => coming.set(record, resolve)),
    now: () => now,
    fetch: async (url) => {
      asked.push(url);
      return answer();
    },
  });
  return {
    ...check,
    asked,
    coming,
    async arrive(isHere = true) {
      for (const [record, then] of coming) {
        coming.delete(record);
        then(isHere);
      }
      await Promise.resolve();
    },
    after(ms: number) {
      now += ms;
    },
    tells(next: () => Response) {
      answer = next;
    },
  };
}

test('asks once a minute at most, and offers what it found until it is gone', async () => {
  const { checkUpdate, getUpdate, getLastCheckError, asked, after, tells, arrive } = checker();
  const newer = build('2.1.50');
  tells(() => Response.json(newer));
  expect(await checkUpdate()).toEqual(newer);
  await arrive();
  after(MINUTE / 2);
  expect(await checkUpdate()).toEqual(newer);
  expect(asked).toHaveLength(1);
  expect(asked[0]).toMatch(/^https:\/\/halvex\.example\/version\.json\?t=\d+$/);

  // Trouble says nothing about the update. The same one again is the same object, so that a download goes on.
  const offered = getUpdate();
  const troubles: [error: string, answer: () => Response][] = [
    ['HTTP 503', () => new Response('', { status: 503 })],
    [
      'no network',
      () => {
        throw new TypeError('no network');
      },
    ],
  ];
  for (const [error, answer] of troubles) {
    tells(answer);
    expect([await checkUpdate(true), getLastCheckError()]).toEqual([null, error]);
  }
  tells(() => Response.json(newer));
  await checkUpdate(true);
  await arrive();
  expect(getUpdate()).toBe(offered);
  expect(getLastCheckError()).toBeNull();

  tells(() => Response.json(build('2.1.48')));
  await checkUpdate(true);
  expect(getUpdate()).toBeNull();
});

test('a build is offered once all of it is here, and not when the gateway took it back meanwhile', async () => {
  const { checkUpdate, getUpdate, tells, coming, arrive } = checker();
  const newer = build('2.1.50');
  tells(() => Response.json(newer));
  await checkUpdate();
  expect([getUpdate(), coming.size]).toEqual([null, 1]);
  await arrive(false);
  expect(getUpdate()).toBeNull();
  await checkUpdate(true);
  await arrive();
  expect(getUpdate()).toEqual(newer);

  const next = build('2.1.51');
  tells(() => Response.json(next));
  await checkUpdate(true);
  expect(getUpdate()).toEqual(newer);
  tells(() => Response.json(own));
  await checkUpdate(true);
  await arrive();
  expect(getUpdate()).toBeNull();
});

test('what the user does not want comes back for whoever asks, and a later build of it by itself', async () => {
  const { checkUpdate, dismissUpdate, resetDismissed, getUpdate, tells } = checker();
  const newer = build('2.1.50');
  tells(() => Response.json(newer));
  await checkUpdate(true);
  dismissUpdate(newer);
  expect([getUpdate(), await checkUpdate(true), getUpdate()]).toEqual([null, null, null]);
  expect(await checkUpdate(true, true)).toEqual(newer);
  resetDismissed();
  expect(await checkUpdate(true)).toEqual(newer);

  dismissUpdate(newer);
  const rebuilt = build('2.1.50', BUILT + MINUTE);
  tells(() => Response.json(rebuilt));
  expect(await checkUpdate(true)).toEqual(rebuilt);
});
