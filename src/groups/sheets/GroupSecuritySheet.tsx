/*
 * Shows switches for security options whose values exist only in this component's state. Saving
 * sends nothing: it raises the displayed version number, and that number alone tells the save
 * button that saving has happened. The button then changes its label and closes the sheet after a
 * short delay.
 */
import { Check, ShieldCheck } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useT } from '../../foundation/LocaleProvider';
import type { GroupId } from '../../foundation/records';
import { BottomSheet, Button, SettingsRow, Tag, useCloseLayer } from '../../ui';
import styles from './GroupSecuritySheet.module.css';
import { useCloseWhen } from './useCloseWhen';
import { useGroupInfo } from './useGroupInfo';

/**
 * Leaves the saved label visible for one second before the sheet closes.
 */
const CLOSE_SHEET_DELAY_AFTER_SAVING_MS = 1_000;
/**
 * The sheet shows an invented version number for the group's encryption key: this number at first, and the next one after the user has
 * saved.
 */
const FAKE_ENCRYPTION_KEY_VERSION_SHOWN_AT_FIRST = 4;

/** Security options that do not work yet. The sheet says so, and forgets what was chosen when it closes. */
export function GroupSecuritySheet({ groupId, onClose }: { groupId: GroupId; onClose(): void }) {
  const t = useT();
  const info = useGroupInfo(groupId);
  // Both options are on each time the sheet is opened.
  const [options, setOptions] = useState({ thresholdRecall: true, chaffPadding: true });
  const [version, setVersion] = useState(FAKE_ENCRYPTION_KEY_VERSION_SHOWN_AT_FIRST);
  // Runs before the early return to keep the order of hooks stable, and closes the sheet if the
  // group disappears.
  useCloseWhen(!info, onClose);
  if (!info) return null;
  // The option's name selects its state and both of its texts: thresholdRecall uses
  // groupSecurity.thresholdRecall and groupSecurity.thresholdRecallHint. A new option therefore
  // needs these two text keys as well. Only the owner of an open group can move the switches.
  const option = (name: keyof typeof options) => (
    <SettingsRow
      title={t(`groupSecurity.${name}`)}
      text={t(`groupSecurity.${name}Hint`)}
      toggle={{
        checked: options[name],
        disabled: info.status !== 'open' || info.role !== 'owner',
        onChange: (isOn) => {
          Haptics.light();
          setOptions({ ...options, [name]: isOn });
        },
      }}
    />
  );
  return (
    <BottomSheet
      title={
        <span className={styles.title}>
          <ShieldCheck size={20} aria-hidden="true" /> {t('groupSecurity.title')}
        </span>
      }
      flush
      footer={
        <SaveButton
          isSaved={version > FAKE_ENCRYPTION_KEY_VERSION_SHOWN_AT_FIRST}
          onSave={() => setVersion(version + 1)}
        />
      }
      onClose={onClose}
    >
      <div className={styles.card}>
        <span>
          <strong>{info.name}</strong>
          <small>{`${t('groupSecurity.epoch')}: ${t('groupSecurity.epochNumber', { n: version })}`}</small>
        </span>
        <Tag tone="success">{t('groupSecurity.badge')}</Tag>
      </div>
      <p className={styles.note}>{t('groupSecurity.noEffectYet')}</p>
      {option('thresholdRecall')}
      {option('chaffPadding')}
    </BottomSheet>
  );
}

function SaveButton({ isSaved, onSave }: { isSaved: boolean; onSave(): void }) {
  const t = useT();
  const close = useCloseLayer();
  // Saving raises the version from 4 to 5, which makes isSaved true and starts the timer. Another
  // press makes it 6, but isSaved stays true, so that alone does not restart the timer.
  useEffect(() => {
    if (!isSaved) return;
    const timer = setTimeout(close, CLOSE_SHEET_DELAY_AFTER_SAVING_MS);
    // Cancels the timer if the sheet is closed earlier, so that close is not called after the
    // button is gone.
    return () => clearTimeout(timer);
  }, [isSaved, close]);
  return (
    <Button
      variant="primary"
      icon={isSaved && <Check size={18} />}
      onClick={() => {
        Haptics.medium();
        onSave();
      }}
    >
      {t(isSaved ? 'groupSecurity.saved' : 'groupSecurity.save')}
    </Button>
  );
}
