import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import release from './release.json' with { type: 'json' };
import { serviceWorker } from './scripts/workerPlugin.ts';
import { contentPolicy } from './server/contentPolicy.ts';
import { browserNames, buildTarget, NEW_ENOUGH } from './src/foundation/browsers.ts';
import { common } from './src/foundation/texts/common.ts';

/**
 * The gateway sends the same policy as a header. In the page it also holds where something else serves the files: a
 * phone's shell, a plain web server. Not in development, whose server puts scripts into the page itself.
 */
const policyInPage: Plugin = {
  name: 'content-policy',
  apply: 'build',
  transformIndexHtml: () => [
    {
      tag: 'meta',
      attrs: { 'http-equiv': 'Content-Security-Policy', content: contentPolicy },
      injectTo: 'head-prepend',
    },
  ],
};

/**
 * One record of the build: "/version.json" tells everybody which one is the newest, and the page knows which one it is. It stands
 * in the page and not in a script, so that scripts which have not changed keep their names. `VITE_UPDATE_PACKAGE_URL` and
 * `VITE_UPDATE_PACKAGE_SHA256` name the package for Android.
 */
function buildRecord(): Plugin {
  let record = '';
  return {
    name: 'build-record',
    configResolved({ env }) {
      const apk = { apkUrl: env.VITE_UPDATE_PACKAGE_URL ?? '', apkSha256: env.VITE_UPDATE_PACKAGE_SHA256 ?? '' };
      record = JSON.stringify({ ...release, buildTime: Date.now(), ...apk });
    },
    transformIndexHtml: () => [{ tag: 'meta', attrs: { name: 'halvex-build', content: record }, injectTo: 'head' }],
    generateBundle() {
      this.emitFile({ type: 'asset', fileName: 'version.json', source: record });
    },
  };
}

/** Where the browser is too old for the app, the splash says so for as long as it stays. That takes no script, which may not run there. */
const oldBrowserNotice: Plugin = {
  name: 'old-browser-notice',
  transformIndexHtml: (html) => ({
    html: html.replace(
      '%OLD_BROWSER%',
      common.oldBrowser.join('<br /><br />').replaceAll('{browsers}', browserNames()),
    ),
    tags: [
      {
        tag: 'style',
        children: `@supports not (${NEW_ENOUGH}) { #hv-boot-old { display: block } #hv-boot-title, #hv-boot-hint { display: none } }`,
        injectTo: 'head',
      },
    ],
  }),
};

/** Browsers draw nothing before they have the style sheets that a page names. The splash needs none: the app applies it. */
const stylesAfterSplash: Plugin = {
  name: 'styles-after-splash',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replace('<link rel="stylesheet"', '<link rel="preload" as="style"'),
  },
};

type Graph = { getModuleInfo(id: string): { dynamicImporters: readonly string[] } | null };

/**
 * What features fetch when an account is opened, before the list of chats can be drawn: all but their screens, and the texts of those
 * that speak before they have one.
 */
const isForSession = (id: string, graph: Graph): boolean =>
  /\/(calls|meeting|files|live)\/texts\.ts$|\/start(Session|Effects)\.ts$/.test(id) ||
  (/(?<!\/(texts|screens|meRows))\.ts$/.test(id) &&
    graph.getModuleInfo(id)?.dynamicImporters.some((from) => /\/src\/.*\/index\.tsx?$/.test(from)) === true);

/**
 * In few files, since each one costs every device a request and a place in its store: what people meet first has its own, in this
 * order, then whatever several screens need. The rest comes once somebody is connected, and all at once.
 */
const files = [
  { name: 'index', tags: ['$initial' as const] },
  { name: 'gate', test: /VaultGate\.tsx$/ },
  { name: 'home', test: /home\/(Home|Above)\.tsx$/ },
  { name: (id: string, graph: Graph) => (isForSession(id, graph) ? 'session' : null), debugName: 'session' },
  { name: 'thread', test: /ThreadView\.tsx$/ },
  { name: 'phrase', test: /\/src\/vault\// },
  { name: 'shared', minShareCount: 2 },
  { name: 'ui', test: /\/src\/ui\// },
  { name: 'entrance', test: /\/src\/(accounts|foundation|install|notifications)\// },
  { name: 'rooms', test: /\/src\// },
].map((group, place, { length }) => ({ ...group, priority: length - place }));

/** The page, its workers and the static files. */
export default defineConfig({
  plugins: [react(), policyInPage, oldBrowserNotice, stylesAfterSplash, buildRecord(), serviceWorker()],
  worker: { format: 'es' },
  // In development: a package that only the worker imports would be found late, and the page loaded again in the middle.
  optimizeDeps: { entries: ['index.html', 'src/crypto/crypto.worker.ts'] },
  build: {
    outDir: 'build/app',
    emptyOutDir: true,
    target: buildTarget,
    // What people wait for is the compressed size: `npm run bench -- home` watches it.
    chunkSizeWarningLimit: 700,
    // Nothing of ours runs when it is imported, but for the page's beginning and the styles. So a screen that is loaded late
    // keeps its components for itself, though they share an index with those of the first screen.
    rolldownOptions: {
      treeshake: { moduleSideEffects: [{ test: /\/src\/.*(?<!main)\.tsx?$/, sideEffects: false }] },
      output: { codeSplitting: { groups: files } },
      // It warns of modules that stay with others of their room, as the groups mean them to.
      checks: { ineffectiveDynamicImport: false },
    },
  },
});
