import { defineConfig } from 'vite';

/** The gateway, for Node, which runs no TypeScript itself. Packages stay in node_modules. */
export default defineConfig({
  publicDir: false,
  build: { ssr: 'server/main.ts', outDir: 'build/server', emptyOutDir: true, target: 'node20' },
});
