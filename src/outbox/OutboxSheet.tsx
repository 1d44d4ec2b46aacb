import { CheckCheck, File, Image, MessageSquareText, Mic, RotateCw, Trash2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { Haptics } from '../device/haptics';
import { StorageQuota } from '../device/storageQuota';
import { useApp, useServices, useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { displayNameForDid } from '../messaging/contactList';
import { shownAt } from '../messaging/messageOrder';
import { searchSnippetText } from '../messaging/search/searchText';
import { listWaiting, type WaitingMessage } from '../messaging/selectWaitingCount';
import { isConnected } from '../messaging/session';
import { momentLabel } from '../messaging/wording/timeLabels';
import { messageContent } from '../protocol/messageContent';
import { BottomSheet, Button, CountBadge, EmptyState, IconButton, ProgressBar, SheetTitle, Tag } from '../ui';
import { useToday } from '../ui/useNow';
import styles from './OutboxSheet.module.css';
import { createOutboxActions } from './outboxActions';

/** The list of all messages that wait to be sent, from all conversations. */
export function OutboxSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const conversations = useApp((state) => state.conversations);
  const waiting = useMemo(() => listWaiting(conversations), [conversations]);
  const isReady = useApp((state) => isConnected(state, services.session));
  const actions = useMemo(() => createOutboxActions({ store, services }), [store, services]);
  const [isRetrying, setRetrying] = useState(false);

  async function retry(some: readonly WaitingMessage[]) {
    setRetrying(true);
    await actions.retry(some).finally(() => setRetrying(false));
  }
  async function clearAll() {
    Haptics.light();
    const title = t('outbox.clearConfirm');
    if (!(await services.overlays.confirm({ title, confirmLabel: t('common.delete'), danger: true }))) return;
    Haptics.warning();
    await actions.discard(listWaiting(store.get().conversations));
  }

  return (
    <BottomSheet
      title={<SheetTitle>{t('outbox.title')}</SheetTitle>}
      actions={<CountBadge count={waiting.length} />}
      footer={
        waiting.length > 0 && (
          <>
            <Button
              disabled={!isReady}
              busy={isRetrying && t('media.uploading')}
              onClick={() => {
                Haptics.medium();
                void retry(waiting);
              }}
            >
              {t('outbox.retryAll')}
            </Button>
            <Button onClick={() => void clearAll()}>{t('outbox.clearAll')}</Button>
          </>
        )
      }
      onClose={onClose}
    >
      {waiting.length ? (
        <ul>
          {waiting.map((one) => (
            <Waiting
              key={`${one.did} ${one.message.id}`}
              waiting={one}
              isReady={isReady}
              onRetry={isReady && !isRetrying ? () => void retry([one]) : undefined}
              onDelete={() => void actions.discard([one])}
            />
          ))}
        </ul>
      ) : (
        <EmptyState icon={<CheckCheck size={30} />} title={t('outbox.emptyTitle')} text={t('outbox.emptyDesc')} />
      )}
    </BottomSheet>
  );
}

function iconFor(mime: string | undefined) {
  if (mime === undefined) return MessageSquareText;
  return mime.startsWith('image/') ? Image : mime.startsWith('audio/') ? Mic : File;
}

type WaitingProps = { waiting: WaitingMessage; isReady: boolean; onRetry?: () => void; onDelete(): void };

function Waiting({ waiting: { did, message }, isReady, onRetry, onDelete }: WaitingProps) {
  const t = useT();
  const name = useApp((state) => displayNameForDid(state.contacts, did));
  const percent = useApp((state) => state.uploadPercent[message.id]);
  useToday();
  const isUploading = isReady && percent !== undefined;
  const { media, pendingMedia } = messageContent(message);
  const file = media ?? pendingMedia;
  const Icon = iconFor(file?.mime);
  const withTap = (action: (() => void) | undefined) => () => {
    Haptics.light();
    action?.();
  };
  return (
    <li className={styles.item}>
      <Icon size={20} className={styles.icon} aria-hidden="true" />
      <div className={styles.text}>
        <p className={styles.name}>
          <strong>{name}</strong>
          <time>{momentLabel(shownAt(message))}</time>
        </p>
        <p className={styles.summary} dir="auto">
          {searchSnippetText(message)}
          {file && ` (${StorageQuota.formatBytes(file.size)})`}
        </p>
        <Tag tone={isUploading ? 'accent' : undefined}>
          {t(isUploading ? 'outbox.uploadingStatus' : 'outbox.queuedStatus')}
          {percent !== undefined && ` ${percent}%`}
        </Tag>
        {percent !== undefined && <ProgressBar value={percent / 100} label={t('outbox.uploadingStatus')} />}
      </div>
      <IconButton label={t('outbox.retryOne')} disabled={!onRetry} onClick={withTap(onRetry)}>
        <RotateCw size={18} />
      </IconButton>
      <IconButton label={t('outbox.deleteOne')} onClick={withTap(onDelete)}>
        <Trash2 size={18} />
      </IconButton>
    </li>
  );
}
