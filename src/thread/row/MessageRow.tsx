import { memo, useLayoutEffect, useRef } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import { shownAt } from '../../messaging/messageOrder';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import { clockTimeLabel, dayDividerLabel } from '../../messaging/wording/timeLabels';
import { messageContent } from '../../protocol/messageContent';
import { classes } from '../../ui';
import { useNow, useToday } from '../../ui/useNow';
import { BubbleMeta } from './BubbleMeta';
import { MessageBody } from './MessageBody';
import styles from './MessageRow.module.css';
import { ReactionBar } from './ReactionBar';
import { isNotice, type RowPlacement } from './rowPlacement';
import { SenderAvatarSlot, SenderLabel } from './SenderSlots';
import { SystemRow } from './SystemRow';
import { senderVisualFor } from './senderVisual';
import { isOnlyEmoji } from './splitRichText';
import { useThreadScene } from './threadScene';

export type MessageRowProps = RowPlacement & {
  message: ChatMessage;
  /** Whether the line "New messages" stands above this message. */
  startsUnread: boolean;
  /** Whether this is the assistant's latest answer. Only this answer shows its reasoning steps without a click. */
  isNewestAnswer: boolean;
  /** Whether to highlight the message, because the user has just jumped to it. */
  isFocused: boolean;
  /** While the user selects messages: whether this one is selected. Otherwise undefined. */
  isSelected: boolean | undefined;
  /** The text that the user searches for, which is highlighted. Empty if the message does not contain it. */
  query: string;
};

/** One message in the list. It is only rendered again if the message, the messages next to it or the shared `ThreadScene` have changed. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { message, startsDay, startsUnread } = props;
  const t = useT();
  return (
    <>
      {startsDay && <DayDivider ms={shownAt(message)} />}
      {startsUnread && <p className={styles.unread}>{t('thread.newMessagesBelow')}</p>}
      {isNotice(message) ? <SystemRow message={message} isFocused={props.isFocused} /> : <BubbleRow {...props} />}
    </>
  );
});

/**
 * The date above the first message of a day. It is drawn again at midnight, when "Today" becomes "Yesterday", and when the device's time
 * zone changes.
 */
function DayDivider({ ms }: { ms: number }) {
  useToday();
  return (
    <p className={styles.day}>
      <span>{dayDividerLabel(ms, useNow('minute'))}</span>
    </p>
  );
}

function BubbleRow({ message, follows, leads, isFocused, isSelected, isNewestAnswer, query }: MessageRowProps) {
  const t = useT();
  const { isSelf, isEdited, cameLater, status, expireAt, thinkingTrace } = message;
  // Several messages that one person sent shortly after each other show their time only once, below the last of them. But messages that
  // were edited, came late, will disappear or could not be sent always show their details.
  const hasMeta = !leads || isEdited || cameLater || expireAt !== undefined || status === 'failed';
  const { body, forward, reply } = messageContent(message);
  // While the user selects messages, a click anywhere in a message's row selects that message.
  const isSelecting = isSelected !== undefined;
  const isBare = !forward && !reply && isOnlyEmoji(body);
  const scene = useThreadScene();
  const { contact, contacts, me } = scene;
  const sender = isSelf ? t('common.me') : senderVisualFor(message, scene).name;
  const text = messagePreviewText(message, { isGroup: contact.isGroup, contacts, me });
  return (
    <div
      className={classes(
        styles.row,
        isSelf ? styles.own : styles.peer,
        follows && styles.follows,
        leads && styles.leads,
      )}
      data-msg-id={message.id}
      data-focused={isFocused || undefined}
      tabIndex={-1}
      // If one person sends several messages shortly after each other, their name and the time are only shown once. Screen readers still
      // read both with every message.
      {...{
        role: isSelecting ? 'checkbox' : 'article',
        'aria-checked': isSelected,
        'aria-label': `${sender}: ${text}, ${clockTimeLabel(shownAt(message))}`,
      }}
    >
      {isSelecting && <span className={styles.check} />}
      {follows ? <span className={styles.noAvatar} /> : <SenderAvatarSlot message={message} inert={isSelecting} />}
      <div className={styles.column} inert={isSelecting}>
        {!isSelf && !follows && <SenderLabel message={message} />}
        {thinkingTrace && <ThinkingTrace lines={thinkingTrace} isOpen={isNewestAnswer} />}
        <div className={classes(styles.bubble, isBare && styles.bare)} data-bubble="">
          <MessageBody message={message} query={query} />
          {message.reactions?.length ? <ReactionBar message={message} /> : null}
          {!isSelf && <Recovery message={message} />}
          {isSelf && status === 'failed' && <Failure message={message} />}
          {hasMeta && <BubbleMeta message={message} />}
        </div>
      </div>
    </div>
  );
}

/**
 * The list of the assistant's reasoning steps. All these lists have the same `name`, so when the user opens one, the browser closes the
 * others. The newest list is opened after it was added to the page. If it were open before, the browser would close it again.
 */
function ThinkingTrace({ lines, isOpen }: { lines: readonly string[]; isOpen: boolean }) {
  const t = useT();
  const details = useRef<HTMLDetailsElement>(null);
  useLayoutEffect(() => {
    if (isOpen && details.current) details.current.open = true;
  }, [isOpen]);
  return (
    <details ref={details} name="thinking" className={styles.thinking}>
      <summary tabIndex={-1}>{t('thread.thinkingTrace', { n: lines.length })}</summary>
      <ol>
        {lines.map((line, index) => (
          <li key={index}>{line}</li>
        ))}
      </ol>
    </details>
  );
}

function Recovery({ message }: { message: ChatMessage }) {
  const t = useT();
  const { did, actions } = useThreadScene();
  const { syncGroupKey, resetSession } = actions;
  return (
    <>
      {message.canResetSession && (
        <button type="button" className={styles.action} tabIndex={-1} onClick={() => resetSession(message.senderDid)}>
          {t('thread.resetSession')}
        </button>
      )}
      {message.canSyncGroup && syncGroupKey && (
        <button
          type="button"
          className={styles.action}
          tabIndex={-1}
          onClick={() => syncGroupKey(message.groupId ?? did)}
        >
          {t('groupErr.syncGroupKey')}
        </button>
      )}
    </>
  );
}

function Failure({ message }: { message: ChatMessage }) {
  const t = useT();
  const { actions } = useThreadScene();
  return (
    <span className={styles.failure}>
      {t('thread.sendFailed')}
      <button type="button" className={styles.action} tabIndex={-1} onClick={() => actions.resend(message)}>
        {t('thread.resend')}
      </button>
    </span>
  );
}
