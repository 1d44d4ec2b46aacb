import { defineConfig } from 'vite';

/** Builds the gateway for Node, which cannot run TypeScript itself. Packages are not bundled. */
export default defineConfig({
  publicDir: false,
  build: { ssr: 'server/main.ts', outDir: 'build/server', emptyOutDir: true, target: 'node20' },
});
