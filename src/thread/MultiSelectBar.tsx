import { Forward, Trash2, X } from 'lucide-react';
import { useServices, useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import type { Did, MessageId } from '../foundation/records';
import { openSheet } from '../foundation/sheets';
import { messagesOf } from '../messaging/conversations';
import { IconButton, useEscape } from '../ui';
import styles from './MultiSelectBar.module.css';

type Props = { did: Did; msgIds: ReadonlySet<MessageId> };

/** The bar with which the user forwards or deletes the selected messages. It takes the place of the composer. */
export function MultiSelectBar({ did, msgIds }: Props) {
  const t = useT();
  const store = useStore();
  const { messageActions } = useServices();
  const stop = () => store.set('selection', null);
  useEscape(stop);

  function forward() {
    const messages = messagesOf(store.get().conversations, did).filter(({ id }) => msgIds.has(id));
    openSheet(store, 'forward', { did, messages });
    stop();
  }

  function remove() {
    messageActions.batchDeleteMessages(did, msgIds);
    stop();
  }

  return (
    <div className={styles.bar} role="toolbar" aria-label={t('msg.selectMultiple')}>
      <IconButton label={t('multiSelect.cancel')} onClick={stop}>
        <X size={22} />
      </IconButton>
      <output className={styles.count}>{t('multiSelect.selected', { count: msgIds.size })}</output>
      <button type="button" className={styles.action} disabled={!msgIds.size} onClick={forward}>
        <Forward size={20} />
        {t('multiSelect.forward')}
      </button>
      <button type="button" className={styles.action} data-danger disabled={!msgIds.size} onClick={remove}>
        <Trash2 size={20} />
        {t('multiSelect.delete')}
      </button>
    </div>
  );
}
