/**
 * Measures a group whose log has thousands of changes: what each further change costs the gateway, and how soon a new member has read the
 * log.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { signUp } from '../e2e/steps';
import { buildAll } from '../scripts/build.mjs';
import { launchOptions } from '../scripts/chromium.mjs';
import { startGateway } from '../server/gateway';
import { commit, founding, link } from '../server/testing/groupCommits';
import { connectTestClient, type TestClient } from '../server/testing/testClient';
import type { Did, GroupId } from '../src/foundation/records';
import { groupIdOf } from '../src/protocol/groups/groupId';
import { longestHalt, watchTasks } from './watchTasks';

const MEMBER_CHANGES_IN_TEST_GROUP = 10_000;
const OTHER_MEMBERS_IN_TEST_GROUP = 198;

type Report = (name: string, value: number, unit: string, target?: string) => void;

const stranger = (i: number): Did => `did:quor:${i.toString(16).padStart(32, '0')}`;
const strangers = (from: number, count: number) => Array.from({ length: count }, (_, i) => stranger(from + i));

/** Adds and removes members in turn. Returns how long the gateway took for each thousand changes. */
async function comeAndGo(owner: TestClient, group: GroupId, count: number): Promise<number[]> {
  const times: number[] = [];
  let startedAt = performance.now();
  for (let i = 0; i < count; i++) {
    if (i % 2)
      await commit(owner, group, {
        kind: 'add',
        dids: [stranger((i >> 1) + OTHER_MEMBERS_IN_TEST_GROUP)],
        names: [''],
      });
    else await commit(owner, group, { kind: 'kick', did: stranger(i >> 1), name: '', link });
    if (i % 100 < 99) continue;
    await owner.next('GROUP_COMMIT', ({ data }) => data.group_id === group && data.seq === i + 2);
    if (i % 1_000 < 999) continue;
    times.push(performance.now() - startedAt);
    startedAt = performance.now();
  }
  return times;
}

/** Returns how long the page takes to read the group's log, and the longest time for which this blocks the page. */
async function read(page: Page, group: GroupId): Promise<readonly [ms: number, haltMs: number]> {
  await watchTasks(page);
  const ms = await (await appIn(page)).evaluate(async ({ store, services }, id) => {
    const startedAt = performance.now();
    services.groupLogs.begin(id);
    await services.groupLogs.whenRead(id);
    const me = store.get().myIdentity!.did;
    if (!services.groupLogs.logged(id)?.members.includes(me)) throw new Error('The log was not read');
    return performance.now() - startedAt;
  }, group);
  return [ms, await longestHalt(page)];
}

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  const dataDir = mkdtempSync(join(tmpdir(), 'halvex-bench-'));
  const browser = await chromium.launch(launchOptions());
  // Raise the gateway's limits, because the owner changes the group thousands of times in seconds.
  let gateway = await startGateway({
    host: '127.0.0.1',
    dataDir,
    framesPerSecond: 1e6,
    groupChanges: 1e9,
    textQuotaBytes: 1e12,
  });
  const start = async (): Promise<Page> => {
    const page = await (await browser.newContext({ locale: 'en-US' })).newPage();
    await page.goto(`http://localhost:${gateway.port}`);
    return page;
  };
  try {
    const page = await start();
    await signUp(page, 'ada_l');
    const me = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);
    const owner = await connectTestClient(`http://localhost:${gateway.port}`);
    const group = groupIdOf(owner.did, 'r');
    await commit(owner, group, founding(strangers(0, OTHER_MEMBERS_IN_TEST_GROUP)));
    const times = await comeAndGo(owner, group, MEMBER_CHANGES_IN_TEST_GROUP);
    report('the gateway takes 1,000 changes, at first', times[0]!, 'ms');
    report(`the same after ${MEMBER_CHANGES_IN_TEST_GROUP.toLocaleString('en')}`, times.at(-1)!, 'ms');
    await commit(owner, group, { kind: 'add', dids: [me], names: [''] });
    await owner.next(
      'GROUP_COMMIT',
      ({ data }) => data.group_id === group && data.seq === MEMBER_CHANGES_IN_TEST_GROUP + 2,
    );
    const { port } = gateway;
    await gateway.stop();
    // Restart the gateway with its default limits, because a real gateway has them when a new member reads the log.
    gateway = await startGateway({ host: '127.0.0.1', dataDir, port });
    await page.reload();
    await (await appIn(page)).evaluate(async ({ services }) => {
      while (!services.session?.gateway.isReady()) await new Promise((done) => setTimeout(done, 50));
    });
    const [ms, haltMs] = await read(page, group);
    report(`a new member reads all ${MEMBER_CHANGES_IN_TEST_GROUP.toLocaleString('en')}`, ms, 'ms', '< 4,000');
    report('the longest halt of the page meanwhile', haltMs, 'ms', '< 100');
  } finally {
    await browser.close();
    await gateway.stop();
    rmSync(dataDir, { recursive: true });
  }
}
