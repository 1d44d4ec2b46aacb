/** Runs the gateway for whoever hosts it: settings from the environment, a plain word at the start, an orderly end. */
import { startGateway } from './gateway';
import { settingsFromEnvironment } from './settings';

/** What a host can do something about, in their words. */
function explain(error: unknown): string {
  const { code, message } = error as { code?: string; message?: string };
  if (code === 'EADDRINUSE') return 'The port is taken, perhaps by another Halvex. Set PORT to choose another one.';
  if (code === 'EACCES') return `This user may not do that: ${message}`;
  if (code === 'SQLITE_BUSY') return 'Another Halvex uses this data directory.';
  return String(message ?? error);
}

async function run() {
  const settings = settingsFromEnvironment(process.env);
  const gateway = await startGateway({ ...settings, packBest: true, log: (line) => console.error(line) });
  console.log(`Halvex is ready: open ${settings.publicOrigin ?? `http://localhost:${gateway.port}`}`);
  console.log(`Everything it keeps lies in ${settings.dataDir}`);
  if (!gateway.hasApp) console.log(`There is no page in ${settings.appDir}, so only the gateway runs.`);

  let ending = false;
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.on(signal, () => {
      // Whoever asks twice is in a hurry, and nothing is lost by a sudden end either.
      if (ending) process.exit(1);
      ending = true;
      gateway.stop().then(() => process.exit(0));
    });
}

run().catch((error) => {
  console.error(explain(error));
  process.exit(1);
});
