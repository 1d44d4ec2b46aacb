import { useApp } from '../../foundation/app';
import { cutText } from '../../foundation/characters';
import { formatDisplayName, senderDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import { messagesOf } from '../../messaging/conversations';
import { asItStood, findMessage } from '../../messaging/messageReducers';
import { MAX_CHARACTERS_OF_QUOTED_MESSAGE } from '../../messaging/quoteOf';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import type { QuotedMessage } from '../../protocol/messageEnvelope';
import styles from './Quote.module.css';
import { useThreadScene } from './threadScene';

/**
 * The quoted message above a reply. The sender of a reply could put any text into the quote. So this shows the original message as it is
 * stored on this device. If the device does not have the original, the quote also says who claims that this was the original text.
 */
export function Quote({ reply, answer }: { reply: QuotedMessage; answer: ChatMessage }) {
  const t = useT();
  const { did, contact, contacts, me, actions } = useThreadScene();
  const name = { msgId: reply.id, author: reply.senderDid };
  const message = useApp((state) => findMessage(messagesOf(state.conversations, did), name));
  const original = message && asItStood(message, answer.id);
  const reader = { isGroup: contact.isGroup, contacts, me };
  const text = original ? cutText(messagePreviewText(original, reader), MAX_CHARACTERS_OF_QUOTED_MESSAGE) : reply.text;
  return (
    <button type="button" className={styles.quote} tabIndex={-1} onClick={() => actions.jumpTo(name)}>
      <span className={styles.quoted}>
        {original
          ? senderDisplayName(original.senderDid, contacts, me)
          : formatDisplayName(reply.senderName, reply.senderDid)}
      </span>
      <span className={styles.quotedText}>{text || '…'}</span>
      {!original && text && (
        <span className={styles.told}>
          {answer.isSelf
            ? t('bubble.toldBySelf')
            : t('bubble.toldBy', { name: senderDisplayName(answer.senderDid, contacts, me) })}
        </span>
      )}
    </button>
  );
}
