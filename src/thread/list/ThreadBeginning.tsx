/** What stands above the first message. */
import { MessageCircle, ShieldCheck } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import { hasAskedToJoin } from '../../messaging/contactList';
import { Chip, EmptyState } from '../../ui';
import { useThreadScene } from '../row/threadScene';
import styles from './ThreadBeginning.module.css';

export function AssuranceCard() {
  const t = useT();
  return (
    <div className={styles.assurance}>
      <ShieldCheck size={18} aria-hidden="true" />
      <strong>{t('safety.e2eeActiveTitle')}</strong>
      <span>{t('safety.e2eeActiveDesc')}</span>
    </div>
  );
}

export function EmptyThread() {
  const t = useT();
  const { messageSender } = useServices();
  const { contact } = useThreadScene();
  const { isGroup, isAi, isChannel } = contact;
  const text = isGroup
    ? t('thread.emptyGroup')
    : isAi
      ? t('thread.emptyAi')
      : isChannel
        ? t('channel.onlyHere')
        : t('thread.emptyDm', { name: contactDisplayName(contact) });
  const hasAsked = useApp((state) => hasAskedToJoin(state.groups, contact));
  const canGreet = !isAi && !isChannel && !contact.groupClosed && !contact.removedFromGroup;
  const greetings = isGroup
    ? (['thread.greetAll', 'thread.greetCheckin', 'thread.greetAnyone'] as const)
    : (['thread.greetHi', 'thread.greetThere', 'thread.greetNice'] as const);
  if (hasAsked) return <EmptyState icon={<MessageCircle size={28} />} title={t('chats.askedToJoin')} />;
  return (
    <EmptyState icon={<MessageCircle size={28} />} title={t('thread.emptyTitle')} text={text}>
      {canGreet &&
        greetings.map((key) => (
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
