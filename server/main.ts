/** Runs the gateway for whoever hosts it: settings from the environment, a plain word at the start, an orderly end. */
import { startGateway } from './gateway';
import { settingsFromEnvironment } from './settings';

const settings = settingsFromEnvironment(process.env);
const gateway = await startGateway({ ...settings, log: (line) => console.error(line) });

console.log(`Halvex is ready: open ${settings.publicOrigin ?? `http://localhost:${gateway.port}`}`);
console.log(`Everything it keeps lies in ${settings.dataDir}`);
if (!gateway.hasApp) console.log(`There is no page in ${settings.appDir}, so only the gateway runs.`);

let ending = false;
for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.on(signal, () => {
    if (ending) process.exit(1);
    ending = true;
    gateway.stop().then(() => process.exit(0));
  });
