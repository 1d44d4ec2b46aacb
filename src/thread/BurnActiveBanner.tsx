import { Flame } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useApp } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import { getCountdownInfo, hasExpired, nextToExpire } from '../foundation/expiry';
import { useT } from '../foundation/LocaleProvider';
import type { ChatMessage, Did } from '../foundation/records';
import { messagesOf } from '../messaging/conversations';
import { goneMessages } from '../messaging/goneMessages';
import { useNow } from '../ui/useNow';
import styles from './ThreadBanners.module.css';

/**
 * Says that messages in this conversation disappear after some time, when the next message will disappear, and how many have disappeared
 * since the user opened the conversation.
 */
export function BurnActiveBanner({ did }: { did: Did }) {
  const t = useT();
  const next = useApp((state) => nextToExpire(messagesOf(state.conversations, did)));
  const erased = useErasedCount(did);
  return (
    <div className={styles.burn}>
      <Flame size={16} className={styles.flame} aria-hidden="true" />
      <p className={styles.burnText}>
        <strong>{t('burn.activeTitle')}</strong> <span>{t('burn.activeHint')}</span>
      </p>
      {erased > 0 && <span>{t('burn.erased', { n: erased })}</span>}
      {next && <Countdown message={next} />}
    </div>
  );
}

function Countdown({ message }: { message: ChatMessage }) {
  const t = useT();
  useNow();
  const { label, level } = getCountdownInfo(message.expireAt ?? 0, sharedNow());
  return (
    <span className={styles.countdown} data-level={level}>
      {t('burn.next', { left: label })}
    </span>
  );
}

function useErasedCount(did: Did): number {
  const messages = useApp((state) => messagesOf(state.conversations, did));
  const last = useRef(messages);
  const [count, setCount] = useState(0);
  useEffect(() => {
    const now = sharedNow();
    const erased = goneMessages(last.current, messages).filter((message) => hasExpired(message, now)).length;
    last.current = messages;
    if (erased) setCount((before) => before + erased);
  }, [messages]);
  return count;
}
