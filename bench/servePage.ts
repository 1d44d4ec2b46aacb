/** Builds a page of `bench/page` for production and serves it. React is much slower in its development build. */
import { join } from 'node:path';
import { build, type PreviewServer, preview } from 'vite';

const root = join(import.meta.dirname, '..');

export async function servePage(name: string): Promise<{ server: PreviewServer; url: string }> {
  const outDir = join(root, 'build', `bench-${name}`);
  const page = { root: join(root, 'bench/page'), configFile: join(root, 'vite.config.ts'), publicDir: false } as const;
  const input = join(root, 'bench/page', `${name}.html`);
  await build({ ...page, logLevel: 'error', build: { outDir, rolldownOptions: { input } } });
  const server = await preview({ ...page, build: { outDir }, preview: { host: '127.0.0.1', port: 0 } });
  return { server, url: new URL(`${name}.html`, server.resolvedUrls?.local[0]).href };
}
