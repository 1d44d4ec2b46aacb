/**
 * Decides which build of the page the gateway serves. Several gateways may answer at one address, so people get the newest build that all
 * these gateways have. The older builds on this machine are inside the newest one: each contains the one before it in a hidden folder.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { parseFields } from '../src/foundation/readers';
import type { Chores } from './chores';
import type { Answer } from './http';
import type { Siblings } from './siblings';
import { createStaticFiles } from './staticFiles';

type Build = { folder: string; name: string; isHereSince: number };

/** The names of builds are shortened to this many characters, because the name of each gateway contains the names of all its builds. */
const BUILD_NAME_LENGTH_IN_GATEWAY_NAME = 4;
const MAX_APP_BUILDS_SERVED_BY_GATEWAY = 4;

const NEW_APP_BUILD_CHECK_INTERVAL_MS = 2_000;
/** If a gateway still lacks the new build after this time, the other gateways serve the build anyway. */
const MAX_WAIT_FOR_BUILD_ON_OTHER_GATEWAYS_MS = 24 * 3_600_000;

export function findBuilds(appDir: string): Build[] {
  const builds: Build[] = [];
  for (let folder = appDir; existsSync(join(folder, 'index.html')); folder = join(folder, '.former')) {
    if (builds.length === MAX_APP_BUILDS_SERVED_BY_GATEWAY) break;
    const path = join(folder, 'version.json');
    const record = existsSync(path) ? parseFields(readFileSync(path, 'utf8')) : null;
    builds.push({
      folder,
      name: String(record?.build).slice(0, BUILD_NAME_LENGTH_IN_GATEWAY_NAME),
      isHereSince: statSync(join(folder, 'index.html')).ctimeMs,
    });
  }
  return builds;
}

export const joinBuildNames = (builds: readonly Build[]): string => builds.map(({ name }) => name).join('');
const readNames = (text: string): string[] =>
  text.match(new RegExp(`.{${BUILD_NAME_LENGTH_IN_GATEWAY_NAME}}`, 'g')) ?? [];

type Deps = {
  appDir: string;
  packBest: boolean;
  siblings: Pick<Siblings, 'builds'>;
  chores: Chores;
  now(): number;
};

export async function serveBuilds({ appDir, packBest, siblings, chores, now }: Deps) {
  const opened = new Map<string, ReturnType<typeof createStaticFiles>>();
  let builds = findBuilds(appDir);
  /** Reads from the names of all running gateways which builds of the page they have. */
  const findOthers = async () => (await siblings.builds()).map(readNames);
  let others = await findOthers();
  chores.every(NEW_APP_BUILD_CHECK_INTERVAL_MS, async () => {
    builds = findBuilds(appDir);
    others = await findOthers();
  });

  function filesOf({ folder }: Build) {
    const files = opened.get(folder) ?? createStaticFiles(folder, packBest);
    opened.set(folder, files);
    return files;
  }

  function buildToServe(): Build | undefined {
    const [newest] = builds;
    if (!newest || now() - newest.isHereSince > MAX_WAIT_FOR_BUILD_ON_OTHER_GATEWAYS_MS) return newest;
    return builds.find(({ name }) => others.every((names) => names.includes(name))) ?? newest;
  }

  return {
    isMissing: () => builds.length === 0,
    /** Reads and compresses the files of the page before the first request. */
    async prepare() {
      for (const build of new Set([buildToServe(), builds[0]])) if (build) await filesOf(build).prepare();
    },

    /**
     * Answers a request for a file of the page. Undefined if there is no such file. Scripts are also looked up in older builds, because a
     * page that was opened before an update still loads them.
     */
    async answer(path: string, ...asked: [accepts: string, knownTag?: string]): Promise<Answer | undefined> {
      for (const build of path.startsWith('/assets/') ? builds : [buildToServe()]) {
        const answer = build && (await filesOf(build).answer(path, ...asked));
        if (answer) return answer;
      }
      return undefined;
    },
  };
}
