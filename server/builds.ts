/**
 * The builds of the page on this machine, the newest first: each lies in a hidden folder of the one that took its place. Gateways
 * may stand behind one address and answer in turn, so people get the newest build that all of them have.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { parseFields } from '../src/foundation/readers';
import type { Chores } from './chores';
import type { Answer } from './http';
import type { Siblings } from './siblings';
import { createStaticFiles } from './staticFiles';

type Build = { folder: string; name: string; isHereSince: number };

/** Short, since gateways tell them as a part of their own names. */
const NAME_LENGTH = 4;
const MOST_BUILDS = 4;

const LOOK_EVERY_MS = 2_000;
/** A gateway that nobody updates holds up the others no longer than this. */
const PATIENCE_MS = 24 * 3_600_000;

export function findBuilds(appDir: string): Build[] {
  const builds: Build[] = [];
  for (let folder = appDir; existsSync(join(folder, 'index.html')); folder = join(folder, '.former')) {
    if (builds.length === MOST_BUILDS) break;
    const path = join(folder, 'version.json');
    const record = existsSync(path) ? parseFields(readFileSync(path, 'utf8')) : null;
    builds.push({
      folder,
      name: String(record?.build).slice(0, NAME_LENGTH),
      isHereSince: statSync(join(folder, 'index.html')).ctimeMs,
    });
  }
  return builds;
}

export const writeNames = (builds: readonly Build[]): string => builds.map(({ name }) => name).join('');
const readNames = (text: string): string[] => text.match(new RegExp(`.{${NAME_LENGTH}}`, 'g')) ?? [];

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
  /** Those of each gateway that runs now, as it had them at its start. */
  const findOthers = async () => (await siblings.builds()).map(readNames);
  let others = await findOthers();
  chores.every(LOOK_EVERY_MS, async () => {
    builds = findBuilds(appDir);
    others = await findOthers();
  });

  function filesOf({ folder }: Build) {
    const files = opened.get(folder) ?? createStaticFiles(folder, packBest);
    opened.set(folder, files);
    return files;
  }

  function shown(): Build | undefined {
    const [newest] = builds;
    if (!newest || now() - newest.isHereSince > PATIENCE_MS) return newest;
    return builds.find(({ name }) => others.every((names) => names.includes(name))) ?? newest;
  }

  return {
    isMissing: () => builds.length === 0,
    /** Ahead of the first visitor. */
    async prepare() {
      for (const build of new Set([shown(), builds[0]])) if (build) await filesOf(build).prepare();
    },

    /** Undefined for a path without a file. Pages that were opened before an update still load their screens. */
    async answer(path: string, ...asked: [accepts: string, knownTag?: string]): Promise<Answer | undefined> {
      for (const build of path.startsWith('/assets/') ? builds : [shown()]) {
        const answer = build && (await filesOf(build).answer(path, ...asked));
        if (answer) return answer;
      }
      return undefined;
    },
  };
}
