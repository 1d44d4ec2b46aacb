/**
 * Builds an artificial next release from these sources with a few lines changed. It has one more signal, group change, contact field and
 * database upgrade, to test that both releases work together.
 */
import { join, relative, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, type InlineConfig, type Plugin } from 'vite';

const root = resolve(import.meta.dirname, '..');
const folder = join(root, 'build', 'nextRelease');

/** For each source file, the texts to replace, with their replacements. */
const SOURCE_CHANGES_OF_NEXT_RELEASE: Record<string, readonly [former: string, next: string][]> = {
  'src/protocol/protocolVersion.ts': [['PROTOCOL_VERSION = 1', 'PROTOCOL_VERSION = 2']],

  // Defines a new signal, "wave". The friend's app counts how many of them it has received.
  'src/protocol/controlMessage.ts': [
    ['  typing: parseTyping,', "  typing: parseTyping, wave: () => ({ kind: 'wave' }),"],
  ],
  'src/messaging/controlKinds.ts': [
    [
      '  typing: {',
      `  wave: {
        from: 'friends', inGroups: false, waits: false,
        changes: (_, { actorDid }, { store }) => store.set('contacts', (all) =>
          all.map((one) => (one.did === actorDid ? { ...one, waves: (one.waves ?? 0) + 1 } : one))),
      },
      typing: {`,
    ],
  ],
  'src/messaging/stored/contactFields.ts': [
    ['  did: {', "  waves: { kept: 'account', tidy: asIs, meet: greater },\n  did: {"],
  ],

  // Defines a new kind of group change, which sets the group's topic.
  'src/protocol/groups/groupChange.ts': [['  dissolve: 1,', '  dissolve: 1, topic: 2,']],
  'src/protocol/groups/readGroupChange.ts': [
    ['  dissolve: () =>', "  topic: ({ text }) => ({ kind: 'topic', text: readText(text, 100) }),\n  dissolve: () =>"],
  ],
  'src/protocol/groups/reduceGroup.ts': [
    [
      "    case 'dissolve':",
      `    case 'topic':
        return canEditGroupInfo(role) ? { record: { ...group, topic: change.text } } : 'refused';
      case 'dissolve':`,
    ],
  ],
  'src/protocol/groups/storedLog.ts': [['GROUP_LOG_RULES_VERSION = 1', 'GROUP_LOG_RULES_VERSION = 2']],

  'src/device/idb.ts': [
    ['APP_DB_VERSION = 1', 'APP_DB_VERSION = 2'],
    ["APP_DB_VERSION, createStores('kv')", "APP_DB_VERSION, createStores('kv', 'more')"],
  ],
  'server/store/sqlite/schema.ts': [['\n];', "\n  'CREATE TABLE later AS SELECT did, mode FROM presence;',\n];"]],
};

const nextRelease = (): Plugin => ({
  name: 'next-release',
  enforce: 'pre',
  transform(code, id) {
    let next = code;
    for (const [former, changed] of SOURCE_CHANGES_OF_NEXT_RELEASE[relative(root, id)] ?? []) {
      if (!next.includes(former)) throw new Error(`${id} has no "${former}" any more`);
      next = next.replace(former, () => changed);
    }
    return next === code ? undefined : next;
  },
});

/** Builds the page and the gateway of the next release. Returns the page's folder, and the function that starts the gateway. */
export async function buildNextRelease() {
  const before = process.env.NODE_ENV;
  // Set this variable, because otherwise React would be built in its slow development form.
  process.env.NODE_ENV = 'production';
  const common: InlineConfig = { root, logLevel: 'warn', plugins: [nextRelease()] };
  const appDir = join(folder, 'app');
  try {
    await build({ ...common, worker: { plugins: () => [nextRelease()] }, build: { outDir: appDir } });
    await build({
      ...common,
      configFile: join(root, 'vite.server.config.ts'),
      build: { ssr: 'server/gateway.ts', outDir: join(folder, 'gateway') },
    });
  } finally {
    process.env.NODE_ENV = before;
  }
  const gateway: typeof import('../server/gateway') = await import(
    /* @vite-ignore */ pathToFileURL(join(folder, 'gateway', 'gateway.js')).href
  );
  return { appDir, startGateway: gateway.startGateway };
}
