import { Archive, KeyRound, type LucideIcon, Radar, RadioTower, ScrollText, Smartphone } from 'lucide-react';
import { deviceSettings } from '../../device/deviceSettings';
import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet, type SheetName } from '../../foundation/sheets';
import type { TextKey } from '../../foundation/texts/catalogs';
import { Banner, BottomSheet, Button, SettingsRow, SheetTitle, Tag, useCloseLayer } from '../../ui';
import styles from './lab.module.css';

type Entry = { sheet: SheetName; Icon: LucideIcon; title: TextKey; text?: TextKey; badge?: string };

const DEVELOPER_TOOLS: readonly Entry[] = [
  {
    ...{ sheet: 'networkTopology', Icon: Radar, badge: 'TOPOLOGY' },
    ...{ title: 'lab.topology', text: 'lab.topologyText' },
  },
  {
    ...{ sheet: 'quorBeam', Icon: RadioTower, badge: 'AIRDROP P2P' },
    ...{ title: 'lab.quorBeam', text: 'lab.quorBeamText' },
  },
  {
    ...{ sheet: 'faceToFace', Icon: Smartphone, badge: 'CLONE' },
    ...{ title: 'lab.quorSync', text: 'lab.quorSyncText' },
  },
];
/** Sheets that can only be opened from the menu of developer tools. */
const SHEETS_WITHOUT_OTHER_ENTRY: readonly Entry[] = [
  { sheet: 'auditLog', Icon: ScrollText, title: 'lab.auditLog' },
  { sheet: 'vaultArchive', Icon: Archive, title: 'lab.vaultArchive' },
  { sheet: 'assistantKey', Icon: KeyRound, title: 'lab.assistantKey', text: 'lab.assistantKeyText' },
];

/** The menu of developer tools. Each tool opens above it. */
export function GeekLab({ onClose }: { onClose(): void }) {
  const t = useT();
  return (
    <BottomSheet
      title={<SheetTitle>{t('lab.title')}</SheetTitle>}
      second={t('lab.subtitle')}
      footer={<TurnOff />}
      flush
      onClose={onClose}
    >
      <div className={styles.menu}>
        <div className={styles.notice}>
          <Banner tone="warning">
            <strong>{t('lab.noticeLead')}</strong> {t('lab.notice')}
          </Banner>
        </div>
        {DEVELOPER_TOOLS.map((tool) => (
          <Tool key={tool.sheet} {...tool} />
        ))}
        <h3>{t('lab.onlyHere')}</h3>
        {SHEETS_WITHOUT_OTHER_ENTRY.map((tool) => (
          <Tool key={tool.sheet} {...tool} />
        ))}
        <p className={styles.hint}>{t('lab.offHint')}</p>
      </div>
    </BottomSheet>
  );
}

function Tool({ sheet, Icon, title, text, badge }: Entry) {
  const t = useT();
  const store = useStore();
  function open() {
    Haptics.trigger('light');
    openSheet(store, sheet, {});
  }
  return (
    <SettingsRow
      icon={<Icon size={20} />}
      title={
        <>
          {t(title)} {badge && <Tag tone="accent">{badge}</Tag>}
        </>
      }
      text={text && t(text)}
      onPress={open}
    />
  );
}

function TurnOff() {
  const t = useT();
  const close = useCloseLayer();
  function turnOff() {
    Haptics.warning();
    deviceSettings.geekMode.set(false);
    close();
  }
  return <Button onClick={turnOff}>{t('lab.off')}</Button>;
}
