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
  /** The unread messages begin here. */
  startsUnread: boolean;
  /** The assistant's latest word, with its steps laid open. */
  isNewestAnswer: boolean;
  /** The one that the reader was brought to. */
  isFocused: boolean;
  /** Undefined outside selection mode. */
  isSelected: boolean | undefined;
  /** Marked in the text; empty when it does not stand there. */
  query: string;
};

/** Drawn again only when the message, its place among its neighbours or what all rows share has changed. */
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

/** Follows the clock, since today is yesterday tomorrow, and the device to another time zone, where it may be so already. */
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
  // One time for a cluster, under its last bubble. What is special about another one is never hidden.
  const hasMeta = !leads || isEdited || cameLater || expireAt !== undefined || status === 'failed';
  const { body, forward, reply } = messageContent(message);
  // Then a press anywhere means the row.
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
      // Names and times are drawn once for a cluster, but here every message stands for itself.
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

/** Opening one closes the others, since they share a name. One that comes open into the page would close itself instead. */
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
