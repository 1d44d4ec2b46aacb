// Checks the rules for imports between folders, as a part of `npm run lint`.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { parseSync } from 'vite';

const root = resolve(import.meta.dirname, '..');

/**
 * These constants are parts of the table `allowed`, which says what each folder may import: other folders and single files. A file follows
 * the rules of the innermost folder in the table. A folder inside `src/messaging` that may import `src/messaging` may only import the files
 * directly in there.
 */
const basics = ['src/foundation', 'src/device', 'src/protocol'];
const beneath = [...basics, 'src/crypto', 'src/gateway'];
const common = [...beneath, 'src/ui', 'src/vault', 'src/messaging'];
const messaging = (name) => `src/messaging/${name}`;
const allowed = {
  'src/device': [],
  'src/foundation': ['src/device'],
  'src/protocol': ['src/foundation'],
  'src/ui': basics,
  'src/crypto': basics,
  'src/gateway': basics,
  'src/vault': beneath,

  [messaging('wording')]: basics,
  'src/messaging': [...beneath, messaging('wording')],
  [messaging('search')]: [...beneath, 'src/messaging', messaging('wording')],
  [messaging('stored')]: [...beneath, 'src/messaging', messaging('wording')],
  [messaging('contacts')]: [...beneath, 'src/vault', 'src/messaging', messaging('wording'), messaging('stored')],
  [messaging('sending')]: [...beneath, 'src/messaging', ...['wording', 'stored', 'contacts', 'media'].map(messaging)],
  // Messages wait for the uploads of their files, and files are sent as messages. So the folders `sending` and `media` import each other.
  [messaging('media')]: [...beneath, 'src/messaging', ...['stored', 'sending', 'receiving'].map(messaging)],
  [messaging('receiving')]: [
    ...beneath,
    'src/messaging',
    ...['wording', 'stored', 'contacts', 'sending'].map(messaging),
  ],
  [messaging('files')]: [...beneath, 'src/messaging', ...['contacts', 'sending'].map(messaging)],
  [messaging('createMessaging')]: [
    ...beneath,
    ...['stored', 'contacts', 'sending', 'media', 'receiving'].map(messaging),
  ],
  [messaging('index')]: [...beneath, 'src/messaging', ...['createMessaging', 'sending'].map(messaging)],

  'src/thread/media': [...common, 'src/thread/useStillThere'],
  'src/thread/cards': common,
  'src/thread/row': [...common, 'src/thread/media', 'src/thread/cards'],
  'src/thread/composer': [...common, 'src/thread/media'],
  'src/thread/list': [...common, 'src/thread/row'],
  'src/thread/sheets': [...common, 'src/thread/row', 'src/thread/useStillThere'],
  'src/thread': [
    ...common,
    ...['row', 'list', 'composer', 'media', 'cards', 'sheets'].map((name) => `src/thread/${name}`),
  ],
  'src/calls/link': [...basics, 'src/gateway/certificates', 'src/gateway/peerConnection'],
  'src/calls': [...common, 'src/calls/link'],
  'src/accounts/facetoface': [...common, 'src/accounts'],
  'src/moments': [...common, 'src/calls/link/capture'],
  'src/calls/meeting': [...common, 'src/calls', 'src/calls/link'],
  'src/sw': [...basics, 'src/gateway/wire'],
  server: ['src/gateway/wire', 'src/foundation', 'src/protocol/groups', 'src/protocol/protocolVersion'],
  dev: ['src'],
  e2e: ['server', 'src', 'scripts'],
  bench: ['server', 'src', 'e2e', 'scripts'],
};
/**
 * The folder `src/shell` may import everything. Folders that are not in the table `allowed` are features, and may import the common
 * folders.
 */
const inSource = readdirSync(join(root, 'src')).map((name) => `src/${name}`);
allowed['src/shell'] = inSource;
for (const folder of inSource) allowed[folder] ??= common;

const isTest = (file) => /\.(test|browser)\.|testing\//.test(file);

const within = (path, folder) => path === folder || path.startsWith(`${folder}/`);
const folders = Object.keys(allowed).sort((a, b) => b.length - a.length);
const folderOf = (path) => folders.find((folder) => within(path.replace(/\.(tsx?|css)$/, ''), folder));
const mayImport = (folder, path) =>
  folderOf(path) === folder ||
  allowed[folder].some((ok) => within(path, ok) && (!within(folder, ok) || folderOf(path) === ok));

/** Interface texts that are loaded together with their feature, from its `texts.ts`. */
const ownTexts = readdirSync(join(root, 'src')).flatMap((name) => {
  const home = `src/${name}`;
  if (!existsSync(join(root, home, 'texts.ts'))) return [];
  const source = readFileSync(join(root, home, 'texts.ts'), 'utf8');
  return [...source.matchAll(/export const (\w+)Texts(.*?)^}/gms)].map(([, namespace, rows]) => ({
    home,
    keys: [...rows.matchAll(/^ {2}(\w+):/gm)].map(([, key]) => `${namespace}.${key}`),
  }));
});

/** Interface texts that several features share, and that are loaded when an account is opened. */
const textsFolder = join(root, 'src/foundation/texts');
const sessionTexts = [...readFileSync(join(textsFolder, 'sessionTexts.ts'), 'utf8').matchAll(/^import { (\w+) }/gm)];
const sessionKeys = sessionTexts.flatMap(([, namespace]) => {
  const source = readFileSync(join(textsFolder, `${namespace}.ts`), 'utf8');
  const [rows] = new RegExp(`export const ${namespace} .*?^}`, 'ms').exec(source);
  return [...rows.matchAll(/^ {2}(\w+):/gm)].map(([, key]) => `${namespace}.${key}`);
});

const problems = [];
/**
 * Collections of interface texts that are exported from a `texts.ts`, each with its file. A collection that no other file uses is reported,
 * because its texts would be missing on the screen.
 */
const unasked = new Map();
/** Maps the path by which other files import a feature to the feature's file. */
const features = new Map();
const asked = new Set();
/** The files that each file imports, including imports of types. */
const imports = new Map();
/** The files that each file loads when it runs: immediately, or later by a dynamic import. */
const needs = new Map();
for (const top of ['src', 'server', 'dev', 'e2e', 'bench']) {
  let files;
  try {
    files = readdirSync(join(root, top), { recursive: true });
  } catch {
    continue;
  }
  for (const name of files) {
    const file = `${top}/${name}`.replaceAll('\\', '/');
    if (!/\.tsx?$/.test(file) || isTest(file)) continue;
    const folder = folderOf(file);
    if (!folder) {
      problems.push(`${file}: no rule for this folder; add one to scripts/layers.mjs`);
      continue;
    }
    const source = readFileSync(join(root, file), 'utf8');
    for (const { home, keys } of ownTexts) {
      const key = within(file, home) ? undefined : keys.find((one) => source.includes(`'${one}'`));
      if (key) problems.push(`${file}: the text ${key} is there only once ${home} was fetched`);
    }
    if (file.endsWith('/texts.ts'))
      for (const [, name] of source.matchAll(/^export const (\w+)/gm)) unasked.set(name, file);
    else
      for (const [name] of source.replace(/^import type .*?;$|typeof \w+/gms, '').matchAll(/\w+Texts\b/g))
        asked.add(name);
    if (source.includes('satisfies Feature;')) features.set(file.replace(/(\/index)?\.tsx?$/, ''), file);
    // Times from other devices have to be read by `readTime`. So this reports files that read them as ordinary numbers. Such code can be
    // recognised by its default value, the current time.
    if (/\bread(Number|Whole)\([^;]*?\) \?\? [\w.]*\b(now|sharedNow)\b/.test(source))
      problems.push(`${file}: a time from elsewhere is read by readTime`);
    const { module } = parseSync(file, source);
    const pathsOf = (targets) =>
      targets
        .filter((target) => target?.startsWith('.'))
        .map((target) => relative(root, resolve(root, dirname(file), target)).replaceAll('\\', '/'))
        .map((path) => path.replace(/\.tsx?$/, ''));
    const isType = ({ entries }) => entries.length > 0 && entries.every((entry) => entry.isType);
    const atOnce = [
      ...module.staticImports.map((i) => [i.moduleRequest.value, isType(i)]),
      ...module.staticExports.flatMap((e) => e.entries.map((entry) => [entry.moduleRequest?.value, entry.isType])),
    ];
    const later = module.dynamicImports.map((i) => source.slice(i.moduleRequest.start + 1, i.moduleRequest.end - 1));
    const paths = pathsOf([...atOnce.map(([target]) => target), ...later]);
    const itself = file.replace(/(\/index)?\.tsx?$/, '');
    imports.set(itself, new Set(paths));
    needs.set(itself, {
      atOnce: pathsOf(atOnce.flatMap(([target, isType]) => (isType ? [] : target))),
      later: pathsOf(later),
      text: sessionKeys.find((key) => source.includes(`'${key}'`)),
    });
    for (const path of new Set(paths)) if (!mayImport(folder, path)) problems.push(`${file}: may not import ${path}`);
  }
}

for (const [name, file] of unasked) if (!asked.has(name)) problems.push(`${file}: nobody asks for ${name}`);
/** The file `shell/features.ts` has to list every feature. Importing a feature elsewhere does not add it to the app. */
const listed = imports.get('src/shell/features');
for (const [name, file] of features)
  if (!listed.has(name)) problems.push(`${file}: shell/features.ts does not list it`);

/** All files that the page's entry loads, each with the chain of imports that leads to it. */
function leadsTo(next) {
  const found = new Map([['src/shell/main', []]]);
  for (const [file, way] of found)
    for (const path of next(file)) if (needs.has(path) && !found.has(path)) found.set(path, [...way, file]);
  return found;
}
/** The first screen must not wait for these parts of messaging, which are only needed with an open account. */
const roomsOfSession = ['sending', 'media', 'receiving', 'search', 'files', 'createMessaging'].map(messaging);
for (const [file, way] of leadsTo((file) => needs.get(file).atOnce))
  if (roomsOfSession.some((room) => within(file, room)) && !features.has(file))
    problems.push(`the first screen waits for ${file}, by ${way.join(', ')}`);

/**
 * These files run only when an account is open, or load what an open account needs. So they, and what only they import, may use the
 * interface texts that are loaded with the account.
 */
const session = [
  ...['features', 'home', 'effects/startEffects', 'session/startSession'].map((name) => `src/shell/${name}`),
  'src/accounts/backup/applyRestoredHistory',
  messaging('sending/scheduledMessages'),
];
const isBefore = (file) => !session.some((one) => within(file, one));
const nextBefore = (file) => [...needs.get(file).atOnce, ...needs.get(file).later].filter(isBefore);
for (const file of leadsTo(nextBefore).keys()) {
  const { text } = needs.get(file);
  if (text) problems.push(`${file}: the text ${text} is there only once an account is open`);
}

/** Files that import no others, or that no other file imports, cannot be part of an import cycle. */
const isOutside = (file, paths) =>
  ![...paths].some((path) => imports.has(path)) || ![...imports.values()].some((others) => others.has(file));
for (let before = 0; before !== imports.size; ) {
  before = imports.size;
  for (const [file, paths] of imports) if (isOutside(file, paths)) imports.delete(file);
}
if (imports.size) problems.push(`these import each other in a circle: ${[...imports.keys()].join(', ')}`);

if (problems.length) {
  console.error(problems.join('\n'));
  process.exit(1);
}
