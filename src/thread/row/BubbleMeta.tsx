import { Flame, Lock } from 'lucide-react';
import { useState } from 'react';
import { sharedNow } from '../../foundation/clock';
import { isAgentDid } from '../../foundation/did';
import { getCountdownInfo, hasBeenSent } from '../../foundation/expiry';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, MessageStatus } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { isEncrypted } from '../../messaging/conversationKind';
import { shownAt } from '../../messaging/messageOrder';
import { clockTimeLabel } from '../../messaging/wording/timeLabels';
import { classes } from '../../ui';
import { useNow, useToday } from '../../ui/useNow';
import styles from './BubbleMeta.module.css';
import { EditHistory } from './EditHistory';
import { MessageCryptoInspector } from './MessageCryptoInspector';
import { readersOf } from './readersOf';
import { useThreadScene } from './threadScene';

/** The small print below a message: whether it was edited, its time, its encryption, when it disappears, and whether it was delivered. */
export function BubbleMeta({ message }: { message: ChatMessage }) {
  const t = useT();
  const { contact } = useThreadScene();
  const [isInspected, setIsInspected] = useState(false);
  // Redraws the time of the message when the device's time zone changes.
  useToday();
  return (
    <span className={styles.meta}>
      {message.isEdited && <EditHistory message={message} />}
      {message.isChangeWaiting && <span title={t('msg.changeWaitsHint')}>{t('msg.changeWaits')}</span>}
      {message.cameLater && <span title={t('msg.cameLaterHint')}>{t('msg.cameLater')}</span>}
      <span>{clockTimeLabel(shownAt(message))}</span>
      {isEncrypted(contact) && !isAgentDid(message.senderDid) && (
        <button
          type="button"
          className={styles.button}
          title={t('cryptoInspector.inspectBtn')}
          aria-label={t('cryptoInspector.inspectBtn')}
          tabIndex={-1}
          onClick={() => setIsInspected(true)}
        >
          <Lock size={11} strokeWidth={2.5} aria-hidden="true" />
        </button>
      )}
      {message.expireAt !== undefined && <BurnCountdownBadge message={message} expireAt={message.expireAt} />}
      {message.isSelf && (contact.isGroup ? <GroupReadCount message={message} /> : <Ticks status={message.status} />)}
      {isInspected && <MessageCryptoInspector message={message} onClose={() => setIsInspected(false)} />}
    </span>
  );
}

/**
 * How long a disappearing message still has. The time begins to run when the message is sent, so a message that waits in the outbox shows
 * the full time.
 */
function BurnCountdownBadge({ message, expireAt }: { message: ChatMessage; expireAt: number }) {
  const t = useT();
  useNow();
  const { remainingSec, label, level } = getCountdownInfo(expireAt, hasBeenSent(message) ? sharedNow() : message.id);
  if (remainingSec <= 0) return null;
  const hint = `${t('thread.expireBoth')} (${remainingSec}s)`;
  return (
    <span
      role="img"
      className={styles.countdown}
      data-level={level}
      data-last={remainingSec <= 5 || undefined}
      title={hint}
      aria-label={hint}
    >
      <Flame size={11} strokeWidth={2.5} aria-hidden="true" />
      {label}
    </span>
  );
}

const STATUS_TICKS: Record<MessageStatus, { mark: string; key: TextKey }> = {
  read: { mark: '✓✓', key: 'thread.tickRead' },
  delivered: { mark: '✓✓', key: 'thread.tickDelivered' },
  sent: { mark: '✓', key: 'thread.tickSent' },
  sending: { mark: '…', key: 'thread.tickSending' },
  failed: { mark: '!', key: 'thread.tickFailed' },
};

function Ticks({ status }: Pick<ChatMessage, 'status'>) {
  const t = useT();
  if (!status) return null;
  const { mark, key } = STATUS_TICKS[status] ?? STATUS_TICKS.sending;
  return (
    <span role="img" className={styles.ticks} data-status={status} title={t(key)} aria-label={t(key)}>
      {mark}
    </span>
  );
}

function GroupReadCount({ message }: { message: ChatMessage }) {
  const t = useT();
  const { contact, actions } = useThreadScene();
  const readers = message.readByDids ? readersOf(message, contact.memberDids).read.length : 0;
  const text = readers ? t('thread.groupReadCount', { n: readers }) : t('thread.groupUnreadAll');
  return (
    <button
      type="button"
      className={classes(styles.button, styles.readers)}
      title={text}
      tabIndex={-1}
      onClick={() => actions.openReadReceipts(message)}
    >
      {readers > 0 && (
        <span className={styles.ticks} data-status="read" aria-hidden="true">
          ✓✓
        </span>
      )}
      {text}
    </button>
  );
}
