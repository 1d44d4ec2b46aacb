/** The messages of the open thread, between its header and the composer. */
import { type MouseEvent, memo, useCallback, useMemo, useRef, useState } from 'react';
import { useApp, useServices } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { holdsWords, searchWords } from '../../foundation/searchWords';
import { messagesOf } from '../../messaging/conversations';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import { messageContent } from '../../protocol/messageContent';
import { classes, Spinner } from '../../ui';
import { useToday } from '../../ui/useNow';
import { MessageRow } from '../row/MessageRow';
import { rowPlacement } from '../row/rowPlacement';
import { ThreadSceneProvider, useNewThreadScene, useThreadScene } from '../row/threadScene';
import { countUndecrypted } from './countUndecrypted';
import { JumpToLatest } from './JumpToLatest';
import { KeepPlace } from './KeepPlace';
import { MenuButton } from './MenuButton';
import styles from './MessageList.module.css';
import { AssuranceCard, EmptyThread } from './ThreadBeginning';
import { useBubbleGestures } from './useBubbleGestures';
import { useDrawnMessages } from './useDrawnMessages';
import { useFocusedMessage } from './useFocusedMessage';
import { useKeepPlaceOnResize } from './useKeepPlaceOnResize';
import { type ComposerActions, useRowActions } from './useRowActions';
import { useRowKeys } from './useRowKeys';
import { useThreadScroll } from './useThreadScroll';

export type MessageListProps = ComposerActions & {
  /** The DID of the person or group whose thread is open. */
  did: Did;
  /** The messages that the user has selected, for example to forward them; null while they are not selecting any. */
  selectedMsgIds: ReadonlySet<MessageId> | null;
  /**
   * While `selectedMsgIds` is not null, `press` calls this with the id of the pressed message
   * instead of opening its menu.
   */
  onToggleSelect(msgId: MessageId): void;
  /** The text that the user searches for. It is highlighted in the messages. */
  searchQuery?: string;
};

export const MessageList = memo(function MessageList(props: MessageListProps) {
  // The React key gives each thread a message list of its own, so that a thread opens at its newest message.
  return <OpenThread key={normalizeDid(props.did)} {...props} />;
});

/**
 * Messages come from the store, pass through `countUndecrypted`, and are cut to the range that
 * `useDrawnMessages` chooses. The hooks for scrolling, focus and keys share the `scroller`
 * element, and `drawAround` and `drawNewest` let them move the drawn range.
 */
function OpenThread(props: MessageListProps) {
  const { did, selectedMsgIds, searchQuery = '' } = props;
  const t = useT();
  // Redraws the list when the device's time zone changes, because messages may then belong to another day.
  useToday();
  const { messageActions } = useServices();
  const all = useApp((state) => messagesOf(state.conversations, did));
  // `first`, `end` and the row indexes below count in this array, not in `all`. The memo keeps the
  // same array between renders until the stored messages or the texts change.
  const messages = useMemo(() => countUndecrypted(all, (n) => t('groupErr.undecrypted', { n })), [all, t]);
  const unreadDividerId = useApp((state) => state.unreadDividerId);
  const isAiThinking = useApp((state) => Boolean(state.openQuestions[normalizeDid(did)]));
  const sendError = useApp((state) => state.sendError);
  const focusMsgId = useApp((state) => state.focusMsgId);
  const actions = useRowActions(did, props);
  const scene = useNewThreadScene(did, actions);

  const scroller = useRef<HTMLDivElement>(null);
  // `first` is inclusive and `end` is exclusive, as `slice` expects. With `first` 120 and `end`
  // 200, the rows 120 to 199 are drawn.
  const drawn = useDrawnMessages(scroller, messages, focusMsgId);
  const { first, end, drawAround, drawNewest, drawMoreAhead } = drawn;
  // True when the drawn range reaches the newest message. The thinking line and the send error
  // depend on it, because they belong directly below that message and not below some older row.
  const hasEnd = end === messages.length;
  const scroll = useThreadScroll({ scroller, messages, hasEnd, drawNewest });
  useKeepPlaceOnResize({ scroller, isAtBottom: scroll.isAtBottom });
  useFocusedMessage({ focusMsgId, scroller, messages, first, end, drawAround });

  const latest = useRef({ messages, selectedMsgIds, onToggleSelect: props.onToggleSelect });
  // Assigned on every render, so that `find` and `press` read the current messages and selection
  // although they are not rebuilt when these change. Without this line they would keep the values
  // of the first render.
  latest.current = { messages, selectedMsgIds, onToggleSelect: props.onToggleSelect };
  // An empty set still counts as selecting; only null ends it. This flag swaps the bubble gestures
  // for `selectRowOnClick`, so a click is never handled by both, and it also hides the menu
  // button.
  const isSelecting = selectedMsgIds !== null;

  // Searches all messages of the thread, not just the drawn ones, and returns undefined for an id
  // that is no longer there.
  const find = useCallback((id: MessageId) => latest.current.messages.find((message) => message.id === id), []);
  // The memo keeps the handlers the same object between renders until the thread or
  // `messageActions` changes.
  const gestures = useBubbleGestures(
    useMemo(
      () => ({
        find,
        openMenu: (message: ChatMessage) => messageActions.openMessageMenu(message, did),
        react: (message: ChatMessage, bubble: HTMLElement) => messageActions.quickReactOnBubble(message, bubble),
        reply: (message: ChatMessage) => messageActions.beginReplyToMsg(message, did),
      }),
      [find, messageActions, did],
    ),
  );
  // The shared action for a row: clicks during selection, `useRowKeys` and `MenuButton` all use
  // it. It toggles the message while the user is selecting, and opens the message's menu
  // otherwise.
  const press = useCallback(
    (row: HTMLElement) => {
      const message = find(idOf(row));
      // The row may carry an id that is not in the current messages; then nothing happens.
      if (!message) return;
      if (latest.current.selectedMsgIds) latest.current.onToggleSelect(message.id);
      else messageActions.openMessageMenu(message, did);
    },
    [find, messageActions, did],
  );
  const onKeyDown = useRowKeys({ scroller, press, drawAround, drawNewest });

  /** While the user selects messages, a click anywhere in the row of a message selects the message, even a click on a link or button. */
  function selectRowOnClick(event: MouseEvent) {
    const { target, currentTarget } = event;
    // React also passes on events from portals, whose elements lie outside the scroller in the
    // page. `contains` leaves those clicks alone.
    if (!(target instanceof Element) || !currentTarget.contains(target)) return;
    // Both attributes must be on the same element, so an element that has only the message id is
    // passed over in favour of an ancestor that has both.
    const row = target.closest<HTMLElement>('[data-msg-id][tabindex]');
    if (!row) return;
    // This runs in the capture phase, before the handlers inside the row. Preventing the default
    // keeps a link from opening, and stopping the event keeps a button in the message from acting
    // as well.
    event.preventDefault();
    event.stopPropagation();
    press(row);
  }

  // The last message of the whole thread that has a `thinkingTrace`, even if it is not drawn. Rows
  // are compared with it by identity, so if there is none, no row is marked.
  const newestAnswer = messages.findLast(({ thinkingTrace }) => thinkingTrace);
  // For example, "  Hello " becomes "hello". A row gets this text only if its lower-cased body
  // holds the search words; otherwise, or if the search is blank, it gets an empty query.
  const wanted = searchQuery.trim().toLowerCase();
  return (
    <ThreadSceneProvider value={scene}>
      <div className={styles.list}>
        <div
          ref={scroller}
          role="log"
          aria-live="off"
          aria-label={t('chats.messagesHit')}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys go through the messages from here
          tabIndex={0}
          className={styles.scroller}
          onScroll={() => {
            scroll.onMsgsScroll();
            drawMoreAhead();
          }}
          onKeyDown={onKeyDown}
          {...(isSelecting ? { onClickCapture: selectRowOnClick } : gestures)}
        >
          <KeepPlace scroller={scroller} isAtBottom={scroll.isAtBottom}>
            <div className={classes(styles.content, !messages.length && styles.empty)}>
              {first === 0 && <AssuranceCard />}
              {messages.length === 0 && <EmptyThread />}
              {messages.slice(first, end).map((message, index) => (
                <MessageRow
                  key={message.id}
                  message={message}
                  {...rowPlacement(messages, first + index)}
                  startsUnread={message.id === unreadDividerId}
                  isNewestAnswer={message === newestAnswer}
                  isFocused={message.id === focusMsgId}
                  isSelected={selectedMsgIds?.has(message.id)}
                  query={
                    wanted && holdsWords(messageContent(message).body.toLowerCase(), searchWords(wanted)) ? wanted : ''
                  }
                />
              ))}
              {drawn.roomBelow > 0 && <div style={{ height: drawn.roomBelow }} />}
              {hasEnd && isAiThinking && (
                <p role="status" className={styles.thinking}>
                  <Spinner size={16} />
                  {t('thread.aiThinking')}
                </p>
              )}
              {hasEnd && sendError && (
                <p role="alert" className={styles.error}>
                  {sendError}
                </p>
              )}
            </div>
          </KeepPlace>
        </div>
        {!isSelecting && <MenuButton scroller={scroller} press={press} />}
        <NewestMessageAnnouncer messages={messages} />
        {scroll.showJumpBottom && (
          <JumpToLatest pendingBelow={scroll.pendingBelow} onPress={() => scroll.scrollMsgsToBottom(true)} />
        )}
      </div>
    </ThreadSceneProvider>
  );
}

/** Tells screen readers about new messages. They do not watch the list itself, because scrolling also adds older messages to it. */
function NewestMessageAnnouncer({ messages }: { messages: readonly ChatMessage[] }) {
  const { contact, contacts, me } = useThreadScene();
  // The newest id when the thread was opened, or 0 if it was empty. It is set once and never
  // moves, so messages that were already there are not announced. If it is 40, a message 41 from
  // someone else is announced.
  const [lastId] = useState(messages.at(-1)?.id ?? 0);
  // Skips the user's own messages. Sending one therefore leaves the announced text as it is.
  const newest = messages.findLast(({ isSelf }) => !isSelf);
  return (
    <p className="visually-hidden" aria-live="polite">
      {newest && newest.id > lastId && messagePreviewText(newest, { isGroup: contact.isGroup, contacts, me })}
    </p>
  );
}

/**
 * A row without `data-msg-id` gives NaN, which equals no id, so `find` then returns undefined.
 */
const idOf = (row: HTMLElement): MessageId => Number(row.dataset.msgId);
