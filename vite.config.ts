import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import release from './release.json' with { type: 'json' };
import { serviceWorker } from './scripts/workerPlugin.ts';
import { contentPolicy } from './server/contentPolicy.ts';
import { browserNames, buildTarget, REQUIRED_CSS } from './src/foundation/browsers.ts';
import { common } from './src/foundation/texts/common.ts';

/**
 * The content security policy, which the gateway also sends as a header. It is in the page as well, because a phone's shell or another web
 * server sends no such header. Development does without it, since its server adds inline scripts.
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
 * Describes the build in /version.json, where apps look for updates, and in the page, which has to know its own version. It is not in a
 * script, so that unchanged scripts keep their file names. `VITE_UPDATE_PACKAGE_URL` and `VITE_UPDATE_PACKAGE_SHA256` name the package for
 * Android.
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

/** The splash screen says by CSS alone that the browser is too old, because scripts may not run in such a browser. */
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
        children: `@supports not (${REQUIRED_CSS}) { #hv-boot-old { display: block } #hv-boot-title, #hv-boot-hint { display: none } }`,
        injectTo: 'head',
      },
    ],
  }),
};

/**
 * Preloads the style sheets. As ordinary ones they would delay the splash screen, which does not need them. The app applies them when it
 * starts.
 */
const stylesAfterSplash: Plugin = {
  name: 'styles-after-splash',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replace('<link rel="stylesheet"', '<link rel="preload" as="style"'),
  },
};

type Graph = { getModuleInfo(id: string): { dynamicImporters: readonly string[] } | null };

/**
 * True for modules that are loaded when an account is opened, before the list of chats shows. Excludes screens, and includes only the texts
 * that features use before they show a screen.
 */
const isForSession = (id: string, graph: Graph): boolean =>
  /\/(calls|meeting|files|live)\/texts\.ts$|\/start(Session|Effects)\.ts$/.test(id) ||
  (/(?<!\/(texts|screens|meRows))\.ts$/.test(id) &&
    graph.getModuleInfo(id)?.dynamicImporters.some((from) => /\/src\/.*\/index\.tsx?$/.test(from)) === true);

/**
 * How the scripts are grouped into files. There are only a few files, because each costs a request and an entry in the cache. The first
 * screens have a file each, and the rest is loaded later, all at once.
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
  // In development, Vite would find packages of the crypto worker late and reload the page. So its entry is named here.
  optimizeDeps: { entries: ['index.html', 'src/crypto/crypto.worker.ts'] },
  build: {
    outDir: 'build/app',
    emptyOutDir: true,
    target: buildTarget,
    // Don't warn of large files. `npm run bench -- home` watches the compressed size, which is what users wait for.
    chunkSizeWarningLimit: 700,
    // Modules have no side effects on import, except the page's entry and styles. This lets the bundler put components into the file of the
    // screen that uses them.
    rolldownOptions: {
      treeshake: { moduleSideEffects: [{ test: /\/src\/.*(?<!main)\.tsx?$/, sideEffects: false }] },
      output: { codeSplitting: { groups: files } },
      // Don't warn of modules that are in the same file as their importer: the groups above intend that.
      checks: { ineffectiveDynamicImport: false },
    },
  },
});
