/*
 * Shows the sheet with a sync tab and a pairing tab, both driven by one simulation created when
 * the dialog mounts. The simulation's device manager is plain data outside React, so its devices
 * are copied into state and read again after each pairing and removal. The simulation, the pairing
 * and the copied list live here, above the tabs. They therefore survive a switch of tabs, while
 * state inside the tab that is left is lost.
 */
import { useCallback, useState } from 'react';
import { Haptics } from '../../../device/haptics';
import { useServices, useStore } from '../../../foundation/app';
import { useT } from '../../../foundation/LocaleProvider';
import { Banner, BottomSheet, Button, PillTabs, useCloseLayer } from '../../../ui';
import styles from './companions.module.css';
import { createSimulation } from './createSimulation';
import { PairTab } from './PairTab';
import { SyncTab } from './SyncTab';
import { usePairing } from './usePairing';

/** The dialog that simulates syncing and pairing several devices. Each time it opens, the simulation starts over. */
export function MultiDeviceSyncModal({ onClose }: { onClose(): void }) {
  const t = useT();
  const app = { store: useStore(), services: useServices() };
  // The initializer function keeps one simulation across renders. Calling createSimulation
  // directly here would build a new one on each render.
  const [simulation] = useState(() => createSimulation(app));
  const [tab, setTab] = useState<'sync' | 'pair'>('sync');
  const { manager, countRemoved } = simulation;
  // Reads both figures in one go, so the list and the removal count always match. The keys are
  // spread into PairTab as props and must keep its names.
  const look = useCallback(
    () => ({ devices: manager.getPairedDevices(), removedCount: countRemoved() }),
    [manager, countRemoved],
  );
  const [list, setList] = useState(look);
  const pairing = usePairing(manager, () => setList(look()));

  function remove(deviceId: string) {
    Haptics.warning();
    manager.revokeDevice(deviceId);
    // Must follow revokeDevice, because look() reads the manager as it is now.
    setList(look());
  }

  return (
    <BottomSheet
      title={t('companion.title')}
      second={t('companion.subtitle')}
      tall
      footer={<DoneButton />}
      onClose={onClose}
    >
      <div className={styles.dialog}>
        <div className={styles.note}>
          <Banner tone="warning">{t('companion.demoNote')}</Banner>
        </div>
        <div className={styles.tabs}>
          <PillTabs
            label={t('companion.title')}
            tabs={[
              { id: 'sync', label: t('companion.tabSync') },
              { id: 'pair', label: t('companion.tabPair') },
            ]}
            active={tab}
            onSelect={(next) => setTab(next)}
          />
        </div>
        {tab === 'sync' ? (
          <SyncTab simulation={simulation} />
        ) : (
          <PairTab pairing={pairing} {...list} onRemove={remove} />
        )}
      </div>
    </BottomSheet>
  );
}

/**
 * The hook runs during rendering, and the function it returns is the click handler.
 */
function DoneButton() {
  const t = useT();
  return (
    <Button wide onClick={useCloseLayer()}>
      {t('companion.done')}
    </Button>
  );
}
