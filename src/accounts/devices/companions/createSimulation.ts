/** The simulation behind the dialog about several devices. Nothing is sent, and only removals of devices are stored. */
import type { App } from '../../../foundation/app';
import { randomHex } from '../../../foundation/bytes';
import { sharedNow as now } from '../../../foundation/clock';
import { translate } from '../../../foundation/translate';
import { CompanionDeviceManager } from './CompanionDeviceManager';
import { CompanionStateSync } from './CompanionStateSync';
import { ContactsSyncEngine } from './ContactsSyncEngine';
import { GroupRosterSync } from './GroupRosterSync';
import { HistorySyncSimulator, type SyncProgress } from './HistorySyncSimulator';
import { LocalCompanionDiscovery } from './LocalCompanionDiscovery';
import { openPairingPort } from './pairingMessages';

const THIS_DEVICE_ID_IN_PAIRING_SIMULATION = 'dev_local_primary';
const OWN_DID_IN_PAIRING_SIMULATION = 'did:halvex:local_user';

const done = (text: string) => ({ isDone: true, text });
const failed = (text: string) => ({ isDone: false, text });

export function createSimulation({ store, services }: App) {
  const { revocationRegistry, historyStore, groupLogs } = services;
  const deps = { now, randomHex, revocationRegistry };
  const manager = new CompanionDeviceManager({ ...deps, openPort: openPairingPort });
  const history = new HistorySyncSimulator({ now, loadConversations: historyStore.loadConversations });
  const contactsEngine = new ContactsSyncEngine(deps, THIS_DEVICE_ID_IN_PAIRING_SIMULATION);
  const discovery = new LocalCompanionDiscovery(deps, {
    accountDid: OWN_DID_IN_PAIRING_SIMULATION,
    deviceId: THIS_DEVICE_ID_IN_PAIRING_SIMULATION,
    deviceName: 'Halvex Primary',
  });
  const groups = {
    load: () => store.get().groups,
    // Until the app has read the group's log, it shows the group as the other device's snapshot describes it.
    upsert: (group: ReturnType<typeof store.get>['groups'][number]) => groupLogs.begin(group.id, group),
  };
  const rosterSync = new GroupRosterSync({ ...deps, groups });
  const authorized = () => manager.getPairedDevices().filter(({ isAuthorized }) => isAuthorized);

  return {
    manager,
    countRemoved: (): number => revocationRegistry.listTombstones().length,

    syncHistory: (days: number, onProgress: (progress: SyncProgress) => void): Promise<SyncProgress> =>
      history.runIncrementalSync(days, onProgress),

    async syncGroups() {
      const [target] = authorized();
      if (!target) return failed(translate('companion.groupsNobody'));
      try {
        const { groups } = rosterSync.exportGroupRosterSnapshot(THIS_DEVICE_ID_IN_PAIRING_SIMULATION, target);
        return done(translate('companion.groupsDone', { n: groups.length }));
      } catch {
        return failed(translate('companion.groupsFailed'));
      }
    },

    async syncState() {
      const { totalSynced: n } = CompanionStateSync.defaultEngine(deps).getSyncStats();
      return done(translate('companion.stateDone', { n }));
    },

    async syncContacts() {
      try {
        const contacts = await historyStore.loadContacts();
        contactsEngine.seedFromLocalContacts(contacts);
        const origin = { accountDid: OWN_DID_IN_PAIRING_SIMULATION, publicKey: 'local_public_key' };
        const { contacts: entries } = contactsEngine.createFullContactsSnapshotSync(origin, contacts);
        return done(translate('companion.contactsDone', { n: entries.length }));
      } catch {
        return failed(translate('companion.contactsFailed'));
      }
    },

    async scanNearby() {
      discovery.setTrustedDevices(authorized().map(({ deviceId }) => deviceId));
      discovery.broadcastBeacon();
      const n = discovery.getDiscoveredPeers().length;
      return done(n ? translate('companion.nearbyFound', { n }) : translate('companion.nearbyLooking'));
    },
  };
}

export type Simulation = ReturnType<typeof createSimulation>;
