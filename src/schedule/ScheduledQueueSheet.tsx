import { CircleAlert, Clock } from 'lucide-react';
import { useMemo, useState } from 'react';
import { Haptics } from '../device/haptics';
import { useApp, useServices } from '../foundation/app';
import { sameDid } from '../foundation/did';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { useT } from '../foundation/LocaleProvider';
import type { Did, ScheduledMessageRecord } from '../foundation/records';
import { refusalText } from '../messaging/wording/refusal';
import { momentLabel } from '../messaging/wording/timeLabels';
import { BottomSheet, Button, EmptyState } from '../ui';
import styles from './ScheduledQueueSheet.module.css';

/** The scheduled messages of a conversation, including those that could not be sent at their time. */
export function ScheduledQueueSheet({ did, onClose }: { did: Did; onClose(): void }) {
  const t = useT();
  const all = useApp((state) => state.scheduledMessages);
  const waiting = useMemo(() => all.filter(({ conversationId }) => sameDid(conversationId, did)), [all, did]);
  return (
    <BottomSheet title={t('scheduleSend.queueTitle')} onClose={onClose}>
      {waiting.length ? (
        <>
          <ul className={styles.list}>
            {waiting.map((message) => (
              <Waiting key={message.id} message={message} />
            ))}
          </ul>
          <p className={styles.hint}>{t('scheduleSend.onlyWhileOpen')}</p>
        </>
      ) : (
        <EmptyState icon={<Clock size={30} />} title={t('scheduleSend.emptyQueue')} />
      )}
    </BottomSheet>
  );
}

function Waiting({ message }: { message: ScheduledMessageRecord }) {
  const { id, text, scheduledForMs, refusedFor } = message;
  const t = useT();
  const { scheduledMessages, toast } = useServices();
  const refusal = refusedFor && refusalText(refusedFor, Date.now());
  const [isSending, setSending] = useState(false);

  async function sendNow() {
    Haptics.light();
    setSending(true);
    try {
      if ((await scheduledMessages.sendNow(id)) === 'sent') toast(t('scheduleSend.sentToast'));
    } catch (error) {
      console.warn('[ScheduledMessages] not sent', error);
      toast(errorMessageFor(error, 'scheduleSend.notStored'));
    } finally {
      setSending(false);
    }
  }
  async function cancel() {
    Haptics.light();
    try {
      if (await scheduledMessages.cancel(id)) toast(t('scheduleSend.cancelledToast'));
    } catch (error) {
      console.warn('[ScheduledMessages] not cancelled', error);
      toast(errorMessageFor(error, 'scheduleSend.notStored'));
    }
  }

  return (
    <li className={styles.card}>
      <time dateTime={new Date(scheduledForMs).toISOString()}>{momentLabel(scheduledForMs, Date.now())}</time>
      <p className={styles.text} dir="auto">
        {text}
      </p>
      {refusal && (
        <p className={styles.refusal}>
          <CircleAlert size={16} aria-hidden="true" />
          {refusal}
        </p>
      )}
      <div className={styles.actions}>
        <Button small busy={isSending && t('thread.tickSending')} onClick={() => void sendNow()}>
          {t('scheduleSend.sendNow')}
        </Button>
        <Button small onClick={() => void cancel()}>
          {t('scheduleSend.cancelBtn')}
        </Button>
      </div>
    </li>
  );
}
