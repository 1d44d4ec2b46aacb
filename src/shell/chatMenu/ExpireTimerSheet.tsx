/*
 * Offers the expiry times of a conversation as rows of a bottom sheet, and hands the tapped one to
 * `peerSignals.sendExpireSetting`. The tick comes from the contact in the store, not from the tap.
 * If actions are refused, a toast tells why and nothing is sent.
 */
import { Check, TriangleAlert } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { whyActionsAreRefused } from '../../foundation/departure';
import { EXPIRE_TIMER_OPTIONS, expireDurationLabel } from '../../foundation/expiry';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { findContact } from '../../messaging/contactList';
import { BottomSheet, SettingsRow, useCloseLayer } from '../../ui';
import styles from './ExpireTimerSheet.module.css';

/**
 * The keys are seconds, such as 3600 for one hour. Their type comes from the list of options, so a
 * new option needs a text here too.
 */
const TIMER_DESCRIPTIONS: Readonly<Record<(typeof EXPIRE_TIMER_OPTIONS)[number], TextKey>> = {
  0: 'expire.descOff',
  30: 'expire.desc30s',
  300: 'expire.desc5m',
  3600: 'expire.desc1h',
  86400: 'expire.desc24h',
  604800: 'expire.desc7d',
};

/** Lets the user choose when new messages of this conversation disappear. */
export function ExpireTimerSheet({ did, onClose }: { did: Did; onClose(): void }) {
  const t = useT();
  // Without a contact or a stored time, the value falls back to 0, and the row for 0 has the tick.
  const contact = useApp((state) => findContact(state.contacts, did));
  return (
    <BottomSheet title={t('expire.title')} second="QuorBurn Ephemeral Engine" flush onClose={onClose}>
      <p className={styles.hint}>{t(contact?.isGroup ? 'expire.groupHint' : 'expire.hint')}</p>
      <Options did={did} current={contact?.expireAfterSec ?? 0} />
      <p className={styles.note}>
        <TriangleAlert size={16} aria-hidden="true" /> {t('expire.securityFooter')}
      </p>
    </BottomSheet>
  );
}

/**
 * Rendered inside `BottomSheet`, so that `useCloseLayer` is called below the sheet in the tree.
 */
function Options({ did, current }: { did: Did; current: number }) {
  const t = useT();
  const { peerSignals, toast } = useServices();
  const close = useCloseLayer();
  return EXPIRE_TIMER_OPTIONS.map((seconds) => (
    <SettingsRow
      key={seconds}
      title={expireDurationLabel(seconds)}
      text={t(TIMER_DESCRIPTIONS[seconds])}
      value={seconds === current && <Check size={20} role="img" aria-label={t('common.enabled')} />}
      chevron={false}
      onPress={() => {
        Haptics.medium();
        close();
        // Asked at the tap, since the answer may change while the sheet is open.
        const why = whyActionsAreRefused();
        if (why) toast(t(why));
        else void peerSignals.sendExpireSetting(did, seconds);
      }}
    />
  ));
}
