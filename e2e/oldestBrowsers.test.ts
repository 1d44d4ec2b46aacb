/**
 * Checks that the built app uses no function that one of the oldest supported browsers lacks, unless the app also works without that
 * function.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { type ESTree, parseSync, Visitor } from 'vite';
import { expect, test } from 'vitest';
import { defaultSettings } from '../server/settings';
import { oldestBrowsers, REQUIRED_CSS } from '../src/foundation/browsers';

/** Functions that some browsers lack, with the reason why this does no harm. */
const OPTIONAL_FUNCTIONS: Record<string, string> = {
  'AbortSignal.timeout': 'older than it seems: at first its error had another name',
  'CSS.registerProperty': 'asked for first; sheets are dragged more smoothly with it',
  Notification: 'asked for in `isSupported` first',
  'Notification.requestPermission': 'the same',
  '.getNotifications': 'only a worker that gets pushes calls it, and both came together',
  '.getDisplayMedia': 'has a button only where it is there',
  '.createWritable': 'small files go into the database instead',
  '.readText': 'the user pastes by hand',
  '.detect': 'codes are read by a script instead',
  '.exponentialRampToValueAtTime': 'every browser has it; the table does not know of some phones',
  '.startViewTransition': 'React has it for transitions that we do not use',
  '.skipTransition': 'the same',
};
/** Features of regular expressions that some browsers lack. The build translates all other new syntax for older browsers, but not these. */
const REGEX_FEATURES_MISSING_IN_OLD_BROWSERS = { lookbehind_assertion: /\(\?<[=!]/, modifier: /\(\?[ims-]+:/ };

/** For each browser, the first version that has the feature. */
type Support = Partial<Record<string, string>>;
type Feature = { status?: { by_compat_key?: Record<string, { support: Support }> } };

const { features }: { features: Record<string, Feature> } = createRequire(import.meta.url)('web-features/data.json');
const table = new Map(Object.values(features).flatMap(({ status }) => Object.entries(status?.by_compat_key ?? {})));
const supportOf = (key: string) => table.get(key)?.support;
const browsers = Object.entries(oldestBrowsers).map(([name, version]) => [name.toLowerCase(), version] as const);
const since = (support: Support | undefined, browser: string) =>
  Number(support?.[browser]?.replace('≤', '') ?? Number.POSITIVE_INFINITY);
const isEverywhere = (support: Support | undefined) =>
  browsers.every(([browser, version]) => since(support, browser) <= version);

/**
 * For each function, whether all supported browsers have it. Methods are listed without their class, such as ".checkVisibility", and count
 * as supported if all browsers have them in at least one class.
 */
const known = new Map<string, boolean>();
for (const [key, { support }] of table) {
  const [, owner, member] = /^(?:api|javascript\.builtins)\.(\w+)(?:\.(\w+))?$/.exec(key) ?? [];
  if (!owner || member?.endsWith('_event')) continue;
  const isStatic = owner === 'Intl' || member?.endsWith('_static');
  const name = member ? `${isStatic ? owner : ''}.${member.replace('_static', '')}` : owner;
  known.set(name, known.get(name) || isEverywhere(support));
}

for (const name of Object.keys(REGEX_FEATURES_MISSING_IN_OLD_BROWSERS))
  known.set(name, isEverywhere(supportOf(`javascript.regular_expressions.${name}`)));

type Use = { name: string; path: string; at: number };

/**
 * Lists the functions that a script calls without checking that they exist. Adds to `own` the names of the methods that the script itself
 * defines.
 */
function usesIn(code: string, own: Set<string>): Use[] {
  const [relied, named, asked] = [new Set<object>(), new Set<object>(), new Set<string>()];
  const uses: Use[] = [];
  const note = (node: ESTree.Node, name: string, path: string) => {
    if (relied.has(node)) uses.push({ name, path, at: node.start });
    else asked.add(name);
  };
  const give = ({ key }: { key: ESTree.PropertyKey }) => {
    named.add(key);
    if (key.type === 'Identifier') own.add(key.name);
  };
  // The parser visits a function call first, and then the function's name in it. So at the name, the test already knows whether the
  // function is called, or only checked for.
  new Visitor({
    CallExpression: ({ callee, optional }) => void (optional || relied.add(callee)),
    NewExpression: ({ callee }) => void relied.add(callee),
    MemberExpression(node) {
      const { object, property, optional } = node;
      if (!optional) relied.add(object);
      if (property.type !== 'Identifier' || node.computed) return;
      named.add(property);
      const whole = object.type === 'Identifier' ? `${object.name}.${property.name}` : '';
      note(node, property.name, known.has(whole) ? whole : `.${property.name}`);
    },
    // Skip short names: they belong to variables that the bundler has renamed.
    Identifier: (node) => void (named.has(node) || node.name.length < 4 || note(node, node.name, node.name)),
    Literal(node) {
      if (typeof node.value === 'string') asked.add(node.value);
      if (!('regex' in node)) return;
      for (const [name, pattern] of Object.entries(REGEX_FEATURES_MISSING_IN_OLD_BROWSERS))
        if (pattern.test(node.regex.pattern)) uses.push({ name, path: name, at: node.start });
    },
    AssignmentExpression: ({ left }) =>
      void (left.type === 'MemberExpression' && left.property.type === 'Identifier' && own.add(left.property.name)),
    Property: give,
    MethodDefinition: give,
    PropertyDefinition: give,
  }).visit(parseSync('built.js', code).program);
  return uses.filter(({ name }) => !asked.has(name));
}

test('the built app uses only functions that all supported browsers have', () => {
  const { appDir } = defaultSettings();
  const own = new Set<string>();
  const uses = readdirSync(appDir, { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.js'))
    .flatMap((file) => {
      const code = readFileSync(join(appDir, file), 'utf8');
      return usesIn(code, own).map((use) => ({ ...use, place: `${file}: ${code.slice(use.at, use.at + 80)}` }));
    });
  const missing = uses.filter(
    ({ name, path }) =>
      known.get(path) === false && !(path === `.${name}` && own.has(name)) && !(path in OPTIONAL_FUNCTIONS),
  );
  expect(missing.map(({ path, place }) => `${path} in ${place}`)).toEqual([]);
});

test('only browsers older than the supported ones show the notice that they are too old', () => {
  const asked = ['css.properties.animation-composition', 'css.types.color.color-mix'].map(supportOf);
  expect(REQUIRED_CSS).toMatch(/animation-composition.*color-mix/);
  for (const [browser, version] of browsers)
    expect(Math.max(...asked.map((support) => since(support, browser)))).toBe(version);
});
