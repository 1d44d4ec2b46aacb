/**
 * Builds the service worker as a classic script with a fixed file name. It contains the list of all built files, so it is built after
 * everything else.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { build, type Plugin, type Rolldown } from 'vite';
import { buildTarget } from '../src/foundation/browsers.ts';

const source = resolve(import.meta.dirname, '../src/sw');
const SERVICE_WORKER_SCRIPTS_AND_SOURCES = { 'sw-notify-copy.js': 'notifyCopy.script.ts', 'sw-v56.js': 'worker.ts' };
const FILES_THAT_CONTAIN_BUILD_NAME = ['index.html', 'version.json'];
/** These files show whether there is a new build, so they are always requested from the server first. */
const BUILD_FILES_REQUESTED_FROM_SERVER_FIRST = [
  ...FILES_THAT_CONTAIN_BUILD_NAME,
  ...Object.keys(SERVICE_WORKER_SCRIPTS_AND_SOURCES),
];

/** Lists the files of the build, and names it by a hash of their content. The same sources always give the same name. */
function listBuild(outDir: string) {
  const names = readdirSync(outDir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.name.endsWith('.map'))
    .map((entry) =>
      join(entry.parentPath, entry.name)
        .slice(outDir.length + 1)
        .replaceAll('\\', '/'),
    )
    .sort();
  const hash = createHash('sha256');
  for (const name of names) {
    const content = readFileSync(join(outDir, name));
    hash
      .update(name)
      .update(
        FILES_THAT_CONTAIN_BUILD_NAME.includes(name) ? content.toString().replace(/(buildTime\D+)\d+/, '$1') : content,
      );
  }
  const files = names
    .filter((name) => !BUILD_FILES_REQUESTED_FROM_SERVER_FIRST.includes(name))
    .map((name) => `/${name}`);
  return { id: hash.digest('hex').slice(0, 16), files };
}

/**
 * Writes the build's name into the files that describe the build. In index.html the description is in an attribute, so its quotes are
 * written as `&quot;`.
 */
function nameBuild(outDir: string, id: string) {
  for (const name of FILES_THAT_CONTAIN_BUILD_NAME) {
    const path = join(outDir, name);
    writeFileSync(path, readFileSync(path, 'utf8').replace(/("|&quot;)buildTime/, `$1build$1:$1${id}$1,$&`));
  }
}

function buildScript(
  name: keyof typeof SERVICE_WORKER_SCRIPTS_AND_SOURCES,
  kept: { id: string; files: string[] },
  outDir?: string,
) {
  return build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    define: { __BUILD__: JSON.stringify(kept) },
    build: {
      ...(outDir ? { outDir, emptyOutDir: false } : { write: false }),
      target: buildTarget,
      rolldownOptions: {
        input: join(source, SERVICE_WORKER_SCRIPTS_AND_SOURCES[name]),
        output: { format: 'iife', entryFileNames: name },
      },
    },
  });
}

export function serviceWorker(): Plugin {
  let outDir = '';
  return {
    name: 'service-worker',
    configResolved(config) {
      outDir = resolve(config.root, config.build.outDir);
    },
    async writeBundle(_options, bundle) {
      // Skip the pages of the benchmarks, which have no service worker.
      if (!bundle['index.html']) return;
      const kept = listBuild(outDir);
      nameBuild(outDir, kept.id);
      for (const name of Object.keys(
        SERVICE_WORKER_SCRIPTS_AND_SOURCES,
      ) as (keyof typeof SERVICE_WORKER_SCRIPTS_AND_SOURCES)[])
        await buildScript(name, kept, outDir);
    },
    /** In development, the service worker shows notifications, but caches no files. */
    configureServer(server) {
      server.middlewares.use(async (request, response, next) => {
        const name = request.url?.slice(1).split('?')[0] as keyof typeof SERVICE_WORKER_SCRIPTS_AND_SOURCES;
        if (!Object.hasOwn(SERVICE_WORKER_SCRIPTS_AND_SOURCES, name)) return next();
        const [output] = [
          await buildScript(name, { id: 'development', files: [] }),
        ].flat() as Rolldown.RolldownOutput[];
        response.setHeader('Content-Type', 'text/javascript');
        response.end(output?.output[0].code);
      });
    },
  };
}
