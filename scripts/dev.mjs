// `npm run dev` serves page and gateway on one address, shows each change of the sources immediately, and creates two friends to sign in
// as.
import { createServer } from 'node:http';
import { join } from 'node:path';
import { install, root } from './install.mjs';

await install();
const { createServer: createVite } = await import('vite');

const port = Number(process.env.PORT || 5173);
const server = createServer((request, response) =>
  gateway ? gateway.middleware(request, response, () => vite.middlewares(request, response)) : response.end(),
);
/** Ignore what builds, tests and the gateway write. Otherwise the page would reload each time. */
const watch = { ignored: ['build', 'data'].map((folder) => join(root, folder, '**')) };
const vite = await createVite({ root, server: { middlewareMode: true, hmr: { server }, watch }, appType: 'spa' });
await new Promise((listening) => server.listen(port, process.env.HOST || 'localhost', listening));

let gateway;
async function startGateway() {
  await gateway?.stop();
  vite.environments.ssr.moduleGraph.invalidateAll();
  const module = await vite.ssrLoadModule('/server/gateway.ts');
  gateway = await module.startGateway({ server, dataDir: join(root, 'data', 'dev'), log: console.error });
}
await startGateway();

const { seedFriends } = await vite.ssrLoadModule('/dev/seedFriends.ts');
const friends = await seedFriends(`http://localhost:${port}`);
console.log(`Halvex is ready: open http://localhost:${port}`);
console.log(
  `Two friends to restore, each in a browser of its own: ${friends.names.join(' and ')}, password "${friends.password}"`,
);

let restart = Promise.resolve();
vite.watcher.on('change', (file) => {
  if (!file.startsWith(join(root, 'server')) && !file.endsWith('wire.ts')) return;
  restart = restart.then(startGateway).then(
    () => console.log('[dev] gateway restarted'),
    (error) => console.error('[dev]', error),
  );
});
