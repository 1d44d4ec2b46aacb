import { ChevronRight, Clock, Pencil, Reply, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useApp, useStore } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { formatDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import type { MessageName } from '../../messaging/messageReducers';
import { quoteOf } from '../../messaging/quoteOf';
import { messageContent } from '../../protocol/messageContent';
import { IconButton } from '../../ui';
import styles from './ComposerBars.module.css';

type BarProps = { icon: ReactNode; title: string; text: string; cancelLabel: string; onCancel(): void };

const Bar = ({ icon, title, text, cancelLabel, onCancel }: BarProps) => (
  <div className={styles.bar}>
    <span className={styles.icon}>{icon}</span>
    <p className={styles.text}>
      <strong>{title}</strong>
      <span>{text}</span>
    </p>
    <IconButton label={cancelLabel} onMouseDown={(event) => event.preventDefault()} onClick={onCancel}>
      <X size={20} />
    </IconButton>
  </div>
);

type ReplyBarProps = { did: Did; replyTo: Required<MessageName>; onCancel(): void };

export function ReplyBar({ did, replyTo, onCancel }: ReplyBarProps) {
  const t = useT();
  const text = useApp((state) => quoteOf(state, did, replyTo).text);
  const name = useApp((state) => formatDisplayName(quoteOf(state, did, replyTo).senderName, replyTo.author));
  return (
    <Bar
      icon={<Reply size={20} />}
      title={t('thread.replyTo', { name })}
      text={text || '…'}
      cancelLabel={t('thread.cancelReply')}
      onCancel={onCancel}
    />
  );
}

export function EditBar({ message, onCancel }: { message: ChatMessage; onCancel(): void }) {
  const t = useT();
  return (
    <Bar
      icon={<Pencil size={18} />}
      title={t('msg.editing')}
      text={messageContent(message).body}
      cancelLabel={t('msg.cancelEdit')}
      onCancel={onCancel}
    />
  );
}

/** Shows how many scheduled messages this conversation has, including those that could not be sent. */
export function ScheduledBar({ did }: { did: Did }) {
  const t = useT();
  const store = useStore();
  const count = useApp(
    (state) => state.scheduledMessages.filter(({ conversationId }) => sameDid(conversationId, did)).length,
  );
  if (!count) return null;
  return (
    <button type="button" className={styles.scheduled} onClick={() => openSheet(store, 'scheduledQueue', { did })}>
      <Clock size={16} aria-hidden="true" />
      <span>{t('scheduleSend.pendingBanner', { n: count })}</span>
      {t('scheduleSend.viewQueue')}
      <ChevronRight size={16} aria-hidden="true" />
    </button>
  );
}
