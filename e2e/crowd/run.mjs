// `node e2e/crowd/run.mjs` has 300 people write to each other for a minute, on three gateways of which one is killed every ten seconds.
// `--runs 5 --seconds 120` runs longer. `--kill database` restarts PostgreSQL instead, and `crowd.ts` lists other failures.
// `--sqlite` uses a single gateway, as small hosts do.
// `--town 10000` checks that as many people find their data again after it has moved from SQLite to PostgreSQL.
// `--house 2000` puts as many people behind one IP address, on a gateway with the default rate limits and `--gateways` processes.
// `--siege pushes` lets an attacker disturb 200 people by push notifications, `--siege files` by uploads, and `--siege marks` by envelopes
// whose ids the gateway has to remember. `marks` needs `--seconds 480` to reach the gateway's limit. With `--sqlite`, a siege needs TMPDIR
// on a disk of about 1.5 GB, because the gateway's limits depend on the size of the disk.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { build, createServer } from 'vite';
import { root } from '../../scripts/install.mjs';

const { values } = parseArgs({
  options: {
    runs: { type: 'string', default: '1' },
    seed: { type: 'string', default: '1' },
    seconds: { type: 'string', default: '60' },
    people: { type: 'string', default: '300' },
    group: { type: 'string', default: '50' },
    gateways: { type: 'string', default: '3' },
    kill: { type: 'string', default: 'gateways' },
    every: { type: 'string', default: '10' },
    pause: { type: 'string', default: '0' },
    players: { type: 'string', default: '2' },
    sqlite: { type: 'boolean', default: false },
    town: { type: 'string' },
    house: { type: 'string' },
    siege: { type: 'string' },
  },
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));
const number = (name) => Number(values[name]);

const folder = join(root, 'build', 'crowd');
mkdirSync(folder, { recursive: true });
const input = {
  gateway: join(root, 'server/main.ts'),
  people: join(root, 'e2e/crowd/people.ts'),
  attacker: join(root, 'e2e/crowd/attacker.ts'),
};
await build({
  configFile: false,
  root,
  publicDir: false,
  logLevel: 'warn',
  // Don't empty this folder: another run may use its files, and creating the data for `--town` takes minutes.
  build: { ssr: true, outDir: folder, emptyOutDir: false, target: 'node20', rolldownOptions: { input } },
});
const vite = await createServer({
  root,
  configFile: false,
  server: { middlewareMode: true, ws: false, watch: null },
  optimizeDeps: { noDiscovery: true },
});
async function playScene() {
  const load = (name) => vite.ssrLoadModule(`/e2e/crowd/${name}.ts`);
  const common = { folder, log: console.log };
  if (values.siege) {
    const { besiege } = await load('siege');
    return besiege({ ...common, attack: values.siege, seconds: number('seconds'), sqlite: values.sqlite });
  }
  if (values.house) {
    const { fillHouse } = await load('house');
    return fillHouse({ ...common, people: number('house'), processes: number('gateways') });
  }
  const { takeOverTown } = await load('takeOver');
  return takeOverTown({ ...common, people: number('town'), gateways: number('gateways') });
}
if (values.town || values.house || values.siege) {
  const problems = await playScene();
  for (const problem of problems.slice(0, 20)) console.log(`PROBLEM ${problem}`);
  console.log(problems.length ? `${problems.length} problems` : 'everybody found everything');
  process.exit(problems.length ? 1 : 0);
}
const { crowd } = await vite.ssrLoadModule('/e2e/crowd/crowd.ts');

let failed = 0;
for (let seed = number('seed'); seed < number('seed') + number('runs'); seed++) {
  const problems = await crowd({
    seed,
    folder,
    people: number('people'),
    groupSize: number('group'),
    gateways: number('gateways'),
    sqlite: values.sqlite,
    kill: values.kill,
    everyMs: number('every') * 1_000,
    forMs: number('seconds') * 1_000,
    pauseMs: number('pause'),
    players: number('players'),
    log: console.log,
  });
  for (const problem of problems) console.log(`PROBLEM ${problem}`);
  console.log(`run ${seed}: ${problems.length ? 'NOT WELL' : 'all is well'}. What the gateways said lies in ${folder}`);
  if (problems.length) failed++;
}
await vite.close();
process.exit(failed ? 1 : 0);
