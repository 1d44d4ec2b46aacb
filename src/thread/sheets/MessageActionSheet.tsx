import { CheckCheck, Copy, Forward, Pencil, Pin, PinOff, Reply, Trash2, Undo2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { type HapticKind, Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { cutText } from '../../foundation/characters';
import { sharedNow } from '../../foundation/clock';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import type { TextKey } from '../../foundation/texts/catalogs';
import { findContact } from '../../messaging/contactList';
import { readOnlyReasonOf } from '../../messaging/conversationKind';
import { canEdit, canForward, canRecall } from '../../messaging/messageRules';
import { selectNamed } from '../../messaging/selectNamed';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import { BottomSheet, SettingsRow, useCloseLayer, useCopy } from '../../ui';
import { QUICK_REACTIONS, reactionOf } from '../row/messageActions';
import { useStillThere } from '../useStillThere';
import styles from './MessageActionSheet.module.css';

const MAX_MESSAGE_PREVIEW_LENGTH_IN_MESSAGE_MENU = 120;

/** The message whose menu is open, and its conversation. */
export type MessageMenu = { did: Did; message: ChatMessage };

export function MessageActionSheet({ did, message: opened, onClose }: MessageMenu & { onClose(): void }) {
  const t = useT();
  const [message] = useStillThere(did, [opened], onClose);
  const contacts = useApp(selectNamed);
  const me = useApp((state) => state.myIdentity);
  const isGroup = useApp((state) => findContact(state.contacts, did)?.isGroup);
  if (!message) return null;
  const preview = messagePreviewText(message, { isGroup, contacts, me });
  return (
    <BottomSheet
      title={t('msg.actions')}
      second={cutText(preview, MAX_MESSAGE_PREVIEW_LENGTH_IN_MESSAGE_MENU)}
      flush
      menu
      onClose={onClose}
    >
      <Actions did={did} message={message} preview={preview} />
    </BottomSheet>
  );
}

function Actions({ did, message, preview }: MessageMenu & { preview: string }) {
  const t = useT();
  const store = useStore();
  const { messageActions, messageSender, toast } = useServices();
  const close = useCloseLayer();
  const now = sharedNow();
  const isMuted = messageSender.whyNot(did) !== undefined;
  const thread = useApp((state) => findContact(state.contacts, did));
  const isClosed = useApp((state) => thread !== undefined && readOnlyReasonOf(state, thread) !== null);
  const mine = useApp((state) => reactionOf(message, state.myIdentity?.did ?? ''));

  const [, copyText] = useCopy();
  const copy = async () => (await copyText(preview)) && toast(t('toast.copied'));

  const row = (label: TextKey, icon: ReactNode, haptic: HapticKind, act: () => void) => (
    <SettingsRow
      icon={icon}
      title={t(label)}
      chevron={false}
      danger={haptic === 'warning'}
      onPress={() => {
        Haptics.trigger(haptic);
        close();
        act();
      }}
    />
  );

  return (
    <>
      {!isClosed && (
        <div className={styles.reactions}>
          {QUICK_REACTIONS.map((emoji) => (
            <button
              key={emoji}
              type="button"
              className={styles.reaction}
              aria-pressed={emoji === mine}
              onClick={() => {
                Haptics.light();
                close();
                void messageActions.sendReaction(did, message.id, emoji);
              }}
            >
              {emoji}
            </button>
          ))}
        </div>
      )}
      {!isClosed &&
        !isMuted &&
        row('msg.reply', <Reply size={20} />, 'medium', () => messageActions.beginReplyToMsg(message, did))}
      {canForward(message) &&
        row('msg.forward', <Forward size={20} />, 'medium', () =>
          openSheet(store, 'forward', { did, messages: [message] }),
        )}
      {row(
        message.pinned ? 'msg.unpin' : 'msg.pin',
        message.pinned ? <PinOff size={20} /> : <Pin size={20} />,
        'medium',
        () => messageActions.togglePinMessage(did, message.id),
      )}
      {row('msg.copy', <Copy size={20} />, 'light', copy)}
      {canEdit(message, now) &&
        !isMuted &&
        row('msg.edit', <Pencil size={20} />, 'medium', () => messageActions.beginEdit(message, did))}
      {row('msg.selectMultiple', <CheckCheck size={20} />, 'medium', () =>
        store.set('selection', { did, msgIds: new Set([message.id]) }),
      )}
      {canRecall(message, now, thread) &&
        !isClosed &&
        row('msg.recall', <Undo2 size={20} />, 'warning', () => void messageActions.sendRecall(did, message))}
      {row('msg.deleteLocal', <Trash2 size={20} />, 'warning', () =>
        messageActions.batchDeleteMessages(did, [message.id]),
      )}
    </>
  );
}
