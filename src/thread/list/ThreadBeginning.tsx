/** What the thread shows above its first message, and what an empty thread shows in place of messages. */
import { Link2Off, MessageCircle, ShieldCheck, UsersRound } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { TextKey } from '../../foundation/texts/catalogs';
import {
  type ConversationKind,
  conversationKind,
  isEncrypted,
  readOnlyReasonOf,
} from '../../messaging/conversationKind';
import { sinceOf } from '../../messaging/stored/joinContact';
import { Chip, EmptyState } from '../../ui';
import { useThreadScene } from '../row/threadScene';
import styles from './ThreadBeginning.module.css';

/**
 * The record type requires a text for each kind of conversation. `EmptyThread` fills in the
 * contact's display name as `name`.
 */
const EMPTY_THREAD_TEXTS: Record<ConversationKind, TextKey> = {
  person: 'thread.emptyDm',
  group: 'thread.emptyGroup',
  channel: 'channel.onlyHere',
  assistant: 'thread.emptyAi',
};
/**
 * Each key becomes a chip that sends its translated text as soon as it is pressed. An empty list
 * means that no chips are shown.
 */
const GREETING_SUGGESTIONS: Record<ConversationKind, readonly TextKey[]> = {
  person: ['thread.greetHi', 'thread.greetThere', 'thread.greetNice'],
  group: ['thread.greetAll', 'thread.greetCheckin', 'thread.greetAnyone'],
  channel: [],
  assistant: [],
};

/** Only in chats of these kinds can another device of the user have older messages that this device lacks. */
const KINDS_WITH_FORMER_CHATS: ReadonlySet<ConversationKind> = new Set(['person', 'group']);

/**
 * Draws nothing for a conversation that is not encrypted. The message list includes it only while
 * its drawn range starts at the first message.
 */
export function AssuranceCard() {
  const t = useT();
  const { contact } = useThreadScene();
  if (!isEncrypted(contact)) return null;
  return (
    <div className={styles.assurance}>
      <ShieldCheck size={18} aria-hidden="true" />
      <strong>{t('safety.e2eeActiveTitle')}</strong>
      <span>{t('safety.e2eeActiveDesc')}</span>
    </div>
  );
}

/**
 * The checks run from the most specific state to the general greeting, and the first match wins. A
 * reason why the thread is closed therefore takes precedence over former chats.
 */
export function EmptyThread() {
  const t = useT();
  const { messageSender, accountVault, features } = useServices();
  const { contact } = useThreadScene();
  const kind = conversationKind(contact);
  const closure = useApp((state) => readOnlyReasonOf(state, contact));
  // Checked before `closure`, so such a contact shows nothing here, even if the thread is also
  // read-only.
  if (contact.owesTexts) return null;
  if (closure === 'asked') return <EmptyState icon={<MessageCircle size={28} />} title={t('chats.askedToJoin')} />;
  if (closure === 'linkOver') return <EmptyState icon={<Link2Off size={28} />} title={t('chats.linkOver')} />;
  if (closure === 'full')
    return <EmptyState icon={<UsersRound size={28} />} title={t('chats.groupFull')} text={t('sendErr.groupFull')} />;
  // The only closed state with a button. If the thread feature provides no `loadLongGroup`,
  // pressing it does nothing.
  if (closure === 'long')
    return (
      <EmptyState icon={<UsersRound size={28} />} title={t('chats.groupLong')} text={t('chats.groupLongText')}>
        <Chip onPress={() => features.thread.loadLongGroup?.(contact.did)}>{t('chats.groupLongLoad')}</Chip>
      </EmptyState>
    );
  const { FormerChats } = features.thread;
  // Needs the optional component, a suitable kind, and a contact that is strictly older than the
  // chats in the vault. With `chatsSince()` at 200, a contact since 100 qualifies and one since
  // 200 does not.
  if (FormerChats && KINDS_WITH_FORMER_CHATS.has(kind) && sinceOf(contact) < accountVault.chatsSince())
    return <FormerChats />;
  // An open thread and a plain `readOnly` one keep the text for their kind. Any other closure that
  // gets this far shows the title alone.
  const text =
    closure && closure !== 'readOnly' ? undefined : t(EMPTY_THREAD_TEXTS[kind], { name: contactDisplayName(contact) });
  // Stricter than the text above: `readOnly` removes the greetings too, since a chip would send a
  // message.
  const greetings = closure ? [] : GREETING_SUGGESTIONS[kind];
  return (
    <EmptyState icon={<MessageCircle size={28} />} title={t('thread.emptyTitle')} text={text}>
      {greetings.map((key) => (
        <Chip
          key={key}
          onPress={() => {
            Haptics.light();
            void messageSender.handleSend(t(key));
          }}
        >
          {t(key)}
        </Chip>
      ))}
    </EmptyState>
  );
}
