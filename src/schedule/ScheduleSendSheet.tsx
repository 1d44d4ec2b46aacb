import { useState } from 'react';
import { Haptics } from '../device/haptics';
import { useServices, useStore } from '../foundation/app';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { useT } from '../foundation/LocaleProvider';
import type { Did } from '../foundation/records';
import type { TextKey } from '../foundation/texts/catalogs';
import { beganReply, takeDraft } from '../messaging/stored/drafts';
import { BottomSheet, Button, TextField, useCloseLayer } from '../ui';
import { useNow } from '../ui/useNow';
import styles from './ScheduleSendSheet.module.css';
import {
  inHalfAnHour,
  isTonight,
  localTimeText,
  type Preset,
  SCHEDULED_MESSAGE_TIME_PRESETS,
  sendTimeOf,
} from './sendTime';

type Props = { did: Did; draftText: string };

/** A sheet in which the user chooses when the text in the composer is sent. */
export function ScheduleSendSheet({ did, draftText, onClose }: Props & { onClose(): void }) {
  const t = useT();
  const [preset, setPreset] = useState<Preset>('30m');
  const [customText, setCustomText] = useState(() => inHalfAnHour(Date.now()));
  // Redraws the sheet each minute, because its choice "tonight" becomes "tomorrow" in the evening.
  useNow('minute');
  const drawnAt = Date.now();
  const labels: Record<Preset, TextKey> = {
    '30m': 'scheduleSend.in30m',
    '1h': 'scheduleSend.in1h',
    smart: isTonight(drawnAt) ? 'scheduleSend.tonight20' : 'scheduleSend.tomorrow09',
    custom: 'scheduleSend.customTime',
  };
  return (
    <BottomSheet
      title={t('scheduleSend.title')}
      footer={<Confirm did={did} draftText={draftText} preset={preset} customText={customText} drawnAt={drawnAt} />}
      onClose={onClose}
    >
      <p className={styles.preview}>
        <span>{t('common.preview')}</span>
        {draftText.trim() ? <span dir="auto">{draftText}</span> : <em>{t('scheduleSend.previewPlaceholder')}</em>}
      </p>
      <fieldset className={styles.times}>
        <legend>{t('scheduleSend.sendAt')}</legend>
        {SCHEDULED_MESSAGE_TIME_PRESETS.map((one) => (
          <label key={one} className={styles.time}>
            <input
              type="radio"
              name="time"
              checked={one === preset}
              onChange={() => {
                Haptics.light();
                setPreset(one);
              }}
            />
            {t(labels[one])}
          </label>
        ))}
      </fieldset>
      {preset === 'custom' && (
        <TextField
          type="datetime-local"
          label={t('scheduleSend.customTime')}
          hideLabel
          value={customText}
          min={localTimeText(Date.now())}
          onChange={setCustomText}
        />
      )}
      <p className={styles.hint}>{t('scheduleSend.onlyWhileOpen')}</p>
    </BottomSheet>
  );
}

type Chosen = { preset: Preset; customText: string; drawnAt: number };

function Confirm({ did, draftText, preset, customText, drawnAt }: Props & Chosen) {
  const t = useT();
  const store = useStore();
  const { scheduledMessages, toast } = useServices();
  const close = useCloseLayer();
  const [isBusy, setBusy] = useState(false);

  async function schedule() {
    const now = Date.now();
    const sendAt = sendTimeOf(preset, customText, preset === 'smart' ? drawnAt : now);
    if (sendAt <= now) {
      Haptics.warning();
      return toast(t('scheduleSend.timeMustBeFuture'));
    }
    setBusy(true);
    try {
      await scheduledMessages.schedule(did, draftText.trim(), sendAt, beganReply(store.get(), did) ?? undefined);
    } catch (error) {
      console.warn('[ScheduledMessages] not stored', error);
      setBusy(false);
      return toast(errorMessageFor(error, 'scheduleSend.notStored'));
    }
    Haptics.trigger('success');
    toast(t('scheduleSend.scheduledToast'));
    // Clears the scheduled text from the draft of the conversation for which it was written, even if the user has opened another
    // conversation meanwhile.
    takeDraft(store, did, draftText);
    close();
  }

  return (
    <Button variant="primary" disabled={!draftText.trim() || isBusy} onClick={() => void schedule()}>
      {t('scheduleSend.confirmBtn')}
    </Button>
  );
}
