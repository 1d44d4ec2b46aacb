/*
 * Shows the account's devices in a sheet and lets the user remove any but the current one. The
 * registry holds the list, and the sheet keeps a copy in its state that it reads again after a
 * removal here or a storage change in another tab. Each row shows either the connection state of
 * this device or the time since another device was last active. The button at the bottom leads to
 * the account settings.
 */
import { Globe, Monitor, MonitorSmartphone, QrCode, ShieldCheck, Smartphone } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet, Button, Tag } from '../../ui';
import styles from './devices.module.css';
import { type DeviceListEntry, type DevicePlatform, PAIRED_DEVICES_KEY } from './pairedDeviceRegistry';

/**
 * The Record type requires an icon for each platform, so a new platform does not compile without
 * one.
 */
const icons: Record<DevicePlatform, ReactNode> = {
  android: <Smartphone size={22} aria-hidden="true" />,
  ios: <Smartphone size={22} aria-hidden="true" />,
  desktop: <Monitor size={22} aria-hidden="true" />,
  web: <Globe size={22} aria-hidden="true" />,
};

/**
 * Returns a function that turns a time in milliseconds into a translated age. Each unit is rounded
 * down: 59 minutes and 59 seconds give 59 minutes, 90 minutes give 1 hour, and 47 hours give 1
 * day.
 */
function useAge() {
  const t = useT();
  return (ms: number): string => {
    const minutes = Math.floor((sharedNow() - ms) / 60_000);
    // This also covers a time in the future, such as one from a device whose clock is ahead, since
    // its minutes are negative.
    if (minutes < 1) return t('common.justNow');
    if (minutes < 60) return t('device.minutesAgo', { n: minutes });
    const hours = Math.floor(minutes / 60);
    return hours < 24 ? t('device.hoursAgo', { n: hours }) : t('device.daysAgo', { n: Math.floor(hours / 24) });
  };
}

/**
 * The list of the account's devices. It is stored on this device only. A note tells the user that changes here do not reach the other
 * devices.
 */
export function DeviceManagerSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const { pairedDeviceRegistry, overlays } = useServices();
  // Leaves out this device. A count of 0 gives -1, so the note about other devices is shown only
  // above 0.
  const others = useApp((state) => state.devicesOnline - 1);
  // React calls the function that is passed here for the first render only. Later changes arrive
  // through `look`.
  const [devices, setDevices] = useState(pairedDeviceRegistry.listDevices);
  // Keeps its identity between renders, so the effect below does not add its listener again each
  // time.
  const look = useCallback(() => setDevices(pairedDeviceRegistry.listDevices()), [pairedDeviceRegistry]);

  useEffect(() => {
    // The browser sends this event only to other pages of the same origin, not to the one that
    // made the change. That is why `revoke` calls `look` itself.
    const onStorage = ({ key }: StorageEvent) => {
      // The key is null when the whole storage was cleared, which empties the list as well.
      if (key === PAIRED_DEVICES_KEY || key === null) look();
    };
    addEventListener('storage', onStorage);
    return () => removeEventListener('storage', onStorage);
  }, [look]);

  async function revoke({ deviceId, deviceName }: DeviceListEntry) {
    Haptics.warning();
    const question = { title: t('device.confirmRevoke'), text: `${deviceName} · ${t('device.listNote')}` };
    // Nothing is removed until the user has confirmed. The question repeats the note that the
    // change does not reach other devices.
    if (!(await overlays.confirm({ ...question, confirmLabel: t('device.revoke'), danger: true }))) return;
    pairedDeviceRegistry.revokeDevice(deviceId);
    look();
  }

  const title = (
    <span className={styles.title}>
      <MonitorSmartphone size={20} aria-hidden="true" /> {t('device.title')}
    </span>
  );
  return (
    <BottomSheet toRead title={title} second={t('device.subtitle')} footer={<PairButton />} onClose={onClose}>
      <p className={styles.note}>
        <ShieldCheck size={20} aria-hidden="true" />
        <span>
          {t('device.e2eeNote')} {t('device.listNote')}
        </span>
      </p>
      {others > 0 && (
        <p className={styles.note} role="status">
          <MonitorSmartphone size={20} aria-hidden="true" />
          {t('device.othersOnline', { n: others })}
        </p>
      )}
      <ul className={styles.devices}>
        {devices.map((device) => (
          <Device key={device.deviceId} device={device} onRevoke={() => void revoke(device)} />
        ))}
      </ul>
    </BottomSheet>
  );
}

function Device({ device, onRevoke }: { device: DeviceListEntry; onRevoke(): void }) {
  const t = useT();
  const age = useAge();
  const { deviceName, platform, isCurrentDevice, lastActiveAt } = device;
  // The connection state describes this device only, so it is used just for the current device's
  // row. Other rows show their last activity.
  const isOnline = useApp(({ gatewayStatus }) => gatewayStatus === 'ok');
  const here = t(isOnline ? 'device.onlineNow' : 'common.offline');
  return (
    <li data-current={isCurrentDevice || undefined}>
      {icons[platform]}
      <p>
        <strong>
          <span title={deviceName}>{deviceName}</span>
          {isCurrentDevice && <Tag>{t('device.thisDevice')}</Tag>}
        </strong>
        <small>{isCurrentDevice ? here : `${t('device.lastActive')} ${age(lastActiveAt)}`}</small>
      </p>
      {!isCurrentDevice && (
        <Button small aria-label={`${t('device.revoke')}: ${deviceName}`} onClick={onRevoke}>
          {t('device.revoke')}
        </Button>
      )}
    </li>
  );
}

/** Opens the settings where the account can be moved to another device. */
function PairButton() {
  const t = useT();
  const { threads } = useServices();
  function pair() {
    Haptics.medium();
    threads.openTab('profile', 'account');
  }
  return (
    <Button variant="primary" wide icon={<QrCode size={18} aria-hidden="true" />} onClick={pair}>
      {t('device.pairNew')}
    </Button>
  );
}
