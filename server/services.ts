/**
 * Creates all parts of the gateway in the right order, from the database to the WebSockets, and passes to each part the other parts that it
 * needs.
 */
import { readAsText } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import { createAccountPeople } from './accountPeople';
import { createAlerts } from './alerts';
import { createAllowances } from './allowances';
import { createBackups } from './backups';
import { createBlobs } from './blobs';
import { createBundles } from './bundles';
import type { Chores } from './chores';
import type { Clock } from './clock';
import type { ReceivedFrame } from './connection';
import { createTokens, gatewayDid } from './credentials';
import { createDirectory } from './directory';
import { createGroups } from './groups';
import { createHealth } from './health';
import { createIntake } from './intake';
import { keepTime } from './keepTime';
import { createDelivery } from './mail/delivery';
import { createRelay } from './mail/relay';
import { createMeetings } from './meetings';
import { createOtherDevices } from './otherDevices';
import { createPresence } from './presence/presence';
import { createPush } from './push';
import { createRefusals } from './refusals';
import { createRounds } from './rounds';
import type { Settings } from './settings';
import type { ShutdownSteps } from './shutdownSteps';
import { createSockets, type Sockets } from './sockets';
import { createSources } from './sources';
import { openOwnDatabase } from './store/sqlite/ownDatabase';
import type { Switches } from './switches';
import { createVaultCopies } from './vaultCopies';

const MAX_SHUTDOWN_DELAY_FOR_PRESENCE_UPDATES_MS = 2_000;

/** Waits for `work`, but no longer than `MAX_SHUTDOWN_DELAY_FOR_PRESENCE_UPDATES_MS`, because the gateway has to stop even if the database is unavailable. */
const withTimeout = (work: Promise<unknown>) =>
  Promise.race([
    work.catch(() => {}),
    new Promise((resolve) => setTimeout(resolve, MAX_SHUTDOWN_DELAY_FOR_PRESENCE_UPDATES_MS).unref()),
  ]);

export type ServiceDeps = {
  settings: Settings;
  clock: Clock;
  chores: Chores;
  switches: Switches;
  ends: ShutdownSteps;
  report(event: string, error: unknown): void;
  say(line: string): void;
  /** False if the data is only needed until the process ends, as in tests. Then the gateway need not wait for the disk. */
  durable: boolean;
  pushToLoopback: boolean;
  random(): number;
  onFrame?(frame: ReceivedFrame): void;
};

export type Services = Awaited<ReturnType<typeof startServices>>;

export async function startServices({ durable, pushToLoopback, onFrame, ...given }: ServiceDeps) {
  const { settings, clock, switches, ends } = given;
  const { now } = clock;
  let sockets!: Sockets;
  const deps = { ...given, now, sockets: () => sockets };
  const { databaseUrl: url } = settings;
  const database = url
    ? // Loaded only when it is needed, because a single gateway uses less memory without it.
      await (await import('./store/postgres/sharedDatabase')).joinSharedDatabase({ ...deps, url })
    : openOwnDatabase({
        ...deps,
        durable,
        // Called after a failed commit of the database, because what is in memory may be wrong then. Disconnects all clients. Their apps
        // reconnect immediately, and send everything again that was not confirmed.
        onLost() {
          allowances.reload();
          groups.forget();
          sockets.cut();
        },
      });
  ends.add(database.close);
  const { store, siblings, files } = database;
  await keepTime({ ...deps, database });
  const noteRefusal = createRefusals(deps);
  const sources = createSources({ ...deps, siblings, noteRefusal, freeBytes: () => disk.freeBytes() });
  const allowances = createAllowances({ ...deps, noteRefusal, store, sources, addUp: database.addUpRoom });
  const disk = database.openDisk(allowances);
  const base = { ...deps, store, siblings, files, sources, noteRefusal, allowances, disk, nextRound: createRounds() };
  const tokens = await createTokens(store, now);
  const did: Did = await gatewayDid(store);
  const mailbox = await database.openMailbox({ ...base, absent: (...values) => alerts.absent(...values) });
  const push = await createPush({
    ...base,
    mailbox,
    publicOrigin: settings.publicOrigin,
    allowLoopback: pushToLoopback,
  });
  const groups = createGroups(base);
  const alerts = createAlerts({ ...base, push, groups });
  const delivery = createDelivery({ ...base, mailbox, alerts });
  const presence = createPresence(base);
  ends.add(() => withTimeout(presence.whenShownToOthers()));
  const meetings = createMeetings(base);
  const otherDevices = createOtherDevices(base);
  const bundles = createBundles(base);
  const blobs = createBlobs(base);
  const intake = createIntake(sources.breadthOf);
  const { takeNotes, ...relay } = createRelay({ ...base, mailbox, delivery, alerts });

  sockets = createSockets(
    {
      ...base,
      intake,
      tokens,
      gatewayDid: did,
      onFrame,
      onLogin(connection, address) {
        sources.joined(connection.did, address);
        delivery.begin(connection);
        otherDevices.joined(connection);
        return alerts.present(connection.did);
      },
      onClosed(connection) {
        if (!sockets.isOnline(connection.did)) sources.left(connection.did);
        delivery.end(connection);
        presence.left(connection);
        meetings.left(connection);
        otherDevices.left(connection);
      },
    },
    {
      ...relay,
      Heartbeat(connection, { client_timestamp, saved }) {
        delivery.heard(connection, saved);
        if (switches.withholdPongs) return;
        const askedAt = Number(readAsText(client_timestamp));
        // The answer to a heartbeat confirms everything that the client has sent before it. So the answer waits until all of that is
        // stored.
        const notes = takeNotes(connection);
        const answer = () =>
          connection.send({
            event: 'HEARTBEAT_PONG',
            client_timestamp: askedAt,
            ...notes,
            ...clock.tell(),
          });
        connection.whenDone(() => delivery.whenRead(connection, () => database.whenWritten(answer)));
      },
      PublishBundle: bundles.publish,
      PutBlob: blobs.put,
      GroupCommit: groups.commit,
      GroupSync: groups.sync,
      Presence: presence.set,
      ListOnline: presence.list,
      Meet: meetings.meet,
    },
  );
  ends.add(() => sockets.close());
  // Waits until the gateway's keys are on the disk. After this, clients can connect and remember these keys, so they must not be lost in a
  // crash.
  await store.committed();

  return {
    ...base,
    sockets,
    intake,
    tokens,
    gatewayDid: did,
    health: createHealth(base),
    alerts,
    push,
    bundles,
    blobs,
    directory: createDirectory(base),
    backups: createBackups(base),
    accountPeople: createAccountPeople(base),
    vaultCopies: createVaultCopies(base),
  };
}
