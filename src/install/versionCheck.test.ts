/*
 * Checks how two versions are compared and when an update is offered. The comparison is a table of
 * remote versions against one running version. The other tests drive `createVersionCheck` through
 * `checker`, which replaces the clock, the network and the build download by variables that a test
 * sets. An update passes through two stages there: a check finds it, and `getUpdate` returns it
 * only after its download has arrived.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createVersionCheck } from './versionCheck';
import { isNewerVersion, readVersionRecord, type VersionRecord } from './versionRecord';

const INVENTED_BUILD_TIME_OF_RUNNING_VERSION = 1_796_605_948_253;
const MINUTE_MS = 60_000;
/**
 * By default a build has the time of the running version, so a test that passes only a version
 * varies nothing else.
 */
const build = (version: string, buildTime = INVENTED_BUILD_TIME_OF_RUNNING_VERSION, name = '') =>
  readVersionRecord({ version, buildTime, build: name })!;
/**
 * Its name is "fern", which one row of the table repeats for a later build of the same sources.
 */
const own = build('2.1.49-vell', INVENTED_BUILD_TIME_OF_RUNNING_VERSION, 'fern');

beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

// With equal version numbers, a build must be more than 10,000 ms later to be newer: 10,000 is not
// enough, 10,001 is. The number counts before suffix and time, so 2.1.48-r9 loses although it was
// built later, and 2.1.49-Patch3 wins although it was built earlier. Parts compare as numbers: as
// text, "10" would come before "2".
test.each<[remote: VersionRecord, isNewer: boolean, why?: string]>([
  [build('2.1.49-vell', INVENTED_BUILD_TIME_OF_RUNNING_VERSION + 10_000), false],
  [build('2.1.49-vell', INVENTED_BUILD_TIME_OF_RUNNING_VERSION + 10_001), true],
  [build('2.1.49', INVENTED_BUILD_TIME_OF_RUNNING_VERSION + 10_001), true],
  // Another gateway has built the same sources later. That does not make its build a newer version.
  [build('2.1.49-vell', INVENTED_BUILD_TIME_OF_RUNNING_VERSION + MINUTE_MS, 'fern'), false],
  [build('2.1.49', 0), false],
  [build('v2.1.50'), true],
  [build('2.2'), true],
  [build('2.1.49-vell-r2'), true],
  [build('2.1.49-Patch3', INVENTED_BUILD_TIME_OF_RUNNING_VERSION - MINUTE_MS), true],
  [build('2.1.48-r9', INVENTED_BUILD_TIME_OF_RUNNING_VERSION + MINUTE_MS), false],
  [build('10.0'), true],
])('whether version %o is newer than 2.1.49-vell: %s', (remote, isNewer) => {
  expect(isNewerVersion(remote, own)).toBe(isNewer);
});

/**
 * The clock starts at 0 and moves only through `after`. The gateway offers the running version
 * itself until `tells` sets another answer.
 */
function checker() {
  let now = 0;
  let answer: () => Response = () => Response.json(own);
  const asked: string[] = [];
  /** The versions of the app that are being downloaded, each with a function that ends its download. */
  const coming = new Map<VersionRecord, (isHere: boolean) => void>();
  const check = createVersionCheck({
    build: own,
    // The promise stays pending until `arrive` settles it, which lets a test look at the time in
    // between.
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
    // Deleting the current entry while iterating over a `Map` is allowed and skips nothing. The
    // final `await` gives the checker's promise callbacks a turn before the test goes on.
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

test('the app checks for updates at most once a minute, and offers an update until the gateway no longer has it', async () => {
  const { checkUpdate, getUpdate, getLastCheckError, asked, after, tells, arrive } = checker();
  const newer = build('2.1.50');
  tells(() => Response.json(newer));
  expect(await checkUpdate()).toEqual(newer);
  await arrive();
  // Half a minute is below the limit, so the second check answers with the known version and sends
  // no request.
  after(MINUTE_MS / 2);
  expect(await checkUpdate()).toEqual(newer);
  expect(asked).toHaveLength(1);
  expect(asked[0]).toMatch(/^https:\/\/halvex\.example\/version\.json\?t=\d+$/);

  // The app still offers the update after failed checks. When a later check finds the same update, the app goes on offering the same
  // object, because the progress of the download belongs to it.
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
  // The clock stands still here, so the argument `true` is what gets these checks past the limit
  // of one a minute. A failed check returns null and keeps its error for `getLastCheckError`.
  for (const [error, answer] of troubles) {
    tells(answer);
    expect([await checkUpdate(true), getLastCheckError()]).toEqual([null, error]);
  }
  tells(() => Response.json(newer));
  await checkUpdate(true);
  await arrive();
  // Each response is parsed into a new object, so `toBe` proves that the first one was kept.
  // `updateSteps` finds the progress by identity and would report idle for a copy.
  expect(getUpdate()).toBe(offered);
  expect(getLastCheckError()).toBeNull();

  // This version is older than the running 2.1.49, so the offer is withdrawn.
  tells(() => Response.json(build('2.1.48')));
  await checkUpdate(true);
  expect(getUpdate()).toBeNull();
});

test('an update is offered when it was downloaded completely, unless the gateway no longer has it', async () => {
  const { checkUpdate, getUpdate, tells, coming, arrive } = checker();
  const newer = build('2.1.50');
  tells(() => Response.json(newer));
  await checkUpdate();
  expect([getUpdate(), coming.size]).toEqual([null, 1]);
  // A failed download offers nothing, and the next forced check starts a new one.
  await arrive(false);
  expect(getUpdate()).toBeNull();
  await checkUpdate(true);
  await arrive();
  expect(getUpdate()).toEqual(newer);

  const next = build('2.1.51');
  tells(() => Response.json(next));
  await checkUpdate(true);
  // While 2.1.51 is still downloading, the complete 2.1.50 remains on offer.
  expect(getUpdate()).toEqual(newer);
  tells(() => Response.json(own));
  await checkUpdate(true);
  // The download of 2.1.51 ends after the gateway has withdrawn it, and must not bring an offer
  // back.
  await arrive();
  expect(getUpdate()).toBeNull();
});

test('a dismissed update is offered again when the user checks for updates, or when a later build of it exists', async () => {
  const { checkUpdate, dismissUpdate, resetDismissed, getUpdate, tells } = checker();
  const newer = build('2.1.50');
  tells(() => Response.json(newer));
  await checkUpdate(true);
  dismissUpdate(newer);
  // The elements are evaluated from left to right, so the offer is read before and after the
  // check.
  expect([getUpdate(), await checkUpdate(true), getUpdate()]).toEqual([null, null, null]);
  // The second argument lets a dismissed version through, as for a check that the user asked for.
  expect(await checkUpdate(true, true)).toEqual(newer);
  resetDismissed();
  expect(await checkUpdate(true)).toEqual(newer);

  dismissUpdate(newer);
  // The same version built 60,000 ms later exceeds the margin of 10,000 ms, and the dismissal of
  // the earlier build doesn't cover it.
  const rebuilt = build('2.1.50', INVENTED_BUILD_TIME_OF_RUNNING_VERSION + MINUTE_MS);
  tells(() => Response.json(rebuilt));
  expect(await checkUpdate(true)).toEqual(rebuilt);
});
