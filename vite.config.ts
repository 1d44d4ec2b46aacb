import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** The page, its workers and the static files. */
export default defineConfig({
  plugins: [react()],
  worker: { format: 'es' },
  build: { outDir: 'build/app', emptyOutDir: true, target: 'es2022' },
});
