/** Serves the files of one build of the page. They are read and compressed once, and kept in memory until the file on the disk changes. */
import { readdir, readFile, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, gzip } from 'node:zlib';
import { headerPolicy } from './contentPolicy';
import { sha256 } from './credentials';
import type { Answer } from './http';

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.wasm': 'application/wasm',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
};
const compressible = /^(text|image\/svg|application\/(json|wasm))/;
const toGzip = promisify(gzip);
const toBrotli = promisify(brotliCompress);

type Encoding = 'br' | 'gzip';
type CachedFile = { changedAt: number; tag: string; plain: Buffer; packed: Partial<Record<Encoding, Buffer>> };

/**
 * `best` also compresses the files with Brotli. They are a sixth smaller then, but the processor is busy for some seconds after the start.
 */
export function createStaticFiles(appDir: string, best: boolean) {
  const cache = new Map<string, Promise<CachedFile | undefined>>();

  async function read(name: string, changedAt: number): Promise<CachedFile> {
    const plain = await readFile(join(appDir, name));
    const file: CachedFile = {
      changedAt,
      tag: `"${sha256(plain).digest('base64url').slice(0, 22)}"`,
      plain,
      packed: {},
    };
    if (!compressible.test(types[extname(name)] ?? '') || plain.length < 500) return file;
    file.packed.gzip = await toGzip(plain);
    // Brotli takes long, so requests are answered with the gzip version until it is ready.
    if (best)
      toBrotli(plain).then(
        (packed) => {
          file.packed.br = packed;
        },
        () => undefined,
      );
    return file;
  }

  async function find(name: string): Promise<CachedFile | undefined> {
    const info = await stat(join(appDir, name)).catch(() => undefined);
    if (!info?.isFile()) return undefined;
    const known = await cache.get(name);
    if (known?.changedAt === info.mtimeMs) return known;
    const fresh = read(name, info.mtimeMs);
    cache.set(name, fresh);
    fresh.catch(() => cache.delete(name));
    return fresh;
  }

  return {
    /** Reads and compresses all files of the page before the first request. */
    async prepare() {
      const names = await readdir(appDir, { recursive: true }).catch(() => []);
      for (const name of names)
        if (!name.startsWith('.')) await find(name.replaceAll('\\', '/')).catch(() => undefined);
    },

    /**
     * Answers a request for a file. Undefined if there is no such file. The index page is not sent instead, because browsers would store it
     * as the missing picture or script.
     */
    async answer(path: string, accepts: string, knownTag: string | undefined): Promise<Answer | undefined> {
      const name = path === '/' ? 'index.html' : path.slice(1);
      if (name.split('/').some((part) => part === '' || part.startsWith('.')) || /[\\\0]/.test(name)) return undefined;
      const file = await find(name);
      if (!file) return undefined;
      const type = types[extname(name)] ?? 'application/octet-stream';
      const isHashed = name.startsWith('assets/');
      const headers: Record<string, string> = {
        'Content-Type': type,
        ETag: file.tag,
        Vary: 'Accept-Encoding',
        'X-Content-Type-Options': 'nosniff',
        'Cache-Control': isHashed ? 'public, max-age=31536000, immutable' : 'no-cache',
      };
      // Scripts get the content security policy, too, because a worker follows the policy that came with its own script, and not that of
      // the page.
      if (/^text\/(html|javascript)/.test(type)) headers['Content-Security-Policy'] = headerPolicy;
      if (type.startsWith('text/html')) {
        headers['Referrer-Policy'] = 'no-referrer';
        // Keeps other sites from showing the app in an iframe, for browsers that do not know the rule "frame-ancestors".
        headers['X-Frame-Options'] = 'SAMEORIGIN';
      }
      if (knownTag === file.tag) return { status: 304, headers };
      const encoding = (['br', 'gzip'] as const).find((one) => file.packed[one] && accepts.includes(one));
      if (encoding) headers['Content-Encoding'] = encoding;
      return { headers, body: encoding ? file.packed[encoding]! : file.plain };
    },
  };
}
