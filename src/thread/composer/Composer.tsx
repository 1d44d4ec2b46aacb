/** Where the user writes a message. Above the text field stands the message that is being answered or edited. */
import { Check, Plus, SendHorizontal } from 'lucide-react';
import {
  type ClipboardEvent,
  type KeyboardEvent,
  memo,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { sameDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact, Did, MessageId } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import type { TextKey } from '../../foundation/texts/catalogs';
import { findGroup } from '../../messaging/contactList';
import { type ReadOnlyReason, readOnlyReasonOf } from '../../messaging/conversationKind';
import { mayPost } from '../../messaging/sending/mayPost';
import { emptyComposer } from '../../messaging/state';
import { MAX_EDIT_LENGTH } from '../../protocol/controlMessage';
import { MAX_TEXT_LENGTH } from '../../protocol/messageEnvelope';
import { IconButton, isChoosingRow, isEnter, TextArea, useEscape, useLongPress } from '../../ui';
import styles from './Composer.module.css';
import { EditBar, ReplyBar, ScheduledBar } from './ComposerBars';
import { asksForMention, type ComposerActions } from './composerActions';
import { hasKeyboard } from './hasKeyboard';
import { MentionPopover } from './MentionPopover';
import { useThreadContact } from './useThreadContact';
import { VoiceButton } from './VoiceButton';

/** A closing sheet returns the focus to the element that had it before. The text field waits for this long, and then takes the focus. */
const TEXT_FIELD_FOCUS_DELAY_MS = 50;
/** Checks this often whether the user's mute in the group has ended. */
const MUTE_END_CHECK_INTERVAL_MS = 10_000;

type Props = { did: Did; actions: ComposerActions; field: RefObject<HTMLTextAreaElement | null> };

export const Composer = memo(function Composer(props: Props) {
  const t = useT();
  const contact = useThreadContact(props.did);
  const closure = useApp((state) => readOnlyReasonOf(state, contact));
  return closure ? (
    <>
      <ScheduledBar did={props.did} />
      <LeftoverDraft {...props} />
      <p className={styles.closed}>{t(CLOSED_COMPOSER_TEXTS[closure])}</p>
    </>
  ) : (
    <OpenComposer {...props} contact={contact} />
  );
});

/** Shows the unfinished text of a user who can no longer write in this conversation, so that they can copy it. */
function LeftoverDraft({ did, actions }: Props) {
  const t = useT();
  const text = useApp(({ composer }) => (sameDid(composer.did, did) ? composer.text : ''));
  if (!text) return null;
  return (
    <div className={styles.left}>
      <TextArea label={t('chats.draft')} value={text} onChange={actions.type} maxRows={4} />
    </div>
  );
}

const CLOSED_COMPOSER_TEXTS: Record<ReadOnlyReason, TextKey> = {
  asked: 'sendErr.notLetIn',
  linkOver: 'sendErr.linkOver',
  full: 'sendErr.groupFull',
  long: 'sendErr.groupLong',
  outdated: 'sendErr.groupOutdated',
  removed: 'sendErr.groupRemovedComposer',
  dissolved: 'sendErr.groupDissolvedComposer',
  readOnly: 'channel.readOnly',
  blocked: 'sendErr.blocked',
};

const MENTION_LIST_KEYS = /^(Tab|ArrowUp|ArrowDown)$/;

function OpenComposer({ did, actions, field, contact }: Props & { contact: Contact }) {
  const t = useT();
  const store = useStore();
  const { messageSender, attachments, toast } = useServices();
  const { text, replyTo, editing } = useApp(({ composer }) => (sameDid(composer.did, did) ? composer : emptyComposer));
  const isMuted = useIsMuted(contact);
  /** The voice button stays while the user records, even if another tab puts text into the field. */
  const isRecording = useApp((state) => state.isRecording);
  const placeholder = usePlaceholder(contact, isMuted);
  const [isMentioning, setMentioning] = useState(false);
  const frame = useRef<HTMLDivElement>(null);
  const mayAttach = !contact.isAi && !isMuted;
  const maxLength = editing ? MAX_EDIT_LENGTH : MAX_TEXT_LENGTH;

  useFieldFocus(field, replyTo?.msgId ?? editing?.id);
  useHeightForToasts(frame);
  useEscape(actions.cancelReply, replyTo !== null);

  function change(next: string) {
    actions.type(next);
    setMentioning(contact.isGroup === true && asksForMention(next));
  }

  function send() {
    setMentioning(false);
    void messageSender.handleSend();
  }

  /** A long press on the send button schedules the message. */
  const later = useLongPress(
    editing || !text.trim()
      ? undefined
      : () => {
          Haptics.medium();
          openSheet(store, 'scheduleSend', { did, draftText: text });
        },
  );

  /**
   * Enter sends the message if the device has a keyboard. On touch screens, Enter starts a new line. While the user composes Chinese
   * characters, it belongs to the input method.
   */
  function onKeyDown(event: KeyboardEvent) {
    const isSending = isEnter(event) && !event.shiftKey && hasKeyboard();
    // While the mention list is open, Enter goes to the list instead of sending "@".
    if (isMentioning && (isSending || MENTION_LIST_KEYS.test(event.key)) && !event.shiftKey) {
      event.preventDefault();
      frame.current?.querySelector<HTMLElement>('[role=option]')?.focus();
    } else if (isSending) {
      event.preventDefault();
      send();
    }
  }

  function onPaste(event: ClipboardEvent<HTMLTextAreaElement>) {
    const { clipboardData, currentTarget } = event;
    const picture = mayAttach && pastedPicture(clipboardData);
    if (picture) {
      event.preventDefault();
      return void attachments.send(did, [picture], t('toast.sendingPasteImage'));
    }
    // The browser silently cuts a pasted text that is too long, so the user is told.
    const { value, selectionStart, selectionEnd } = currentTarget;
    const length = value.length - (selectionEnd - selectionStart) + clipboardData.getData('text').length;
    if (length > maxLength) toast(t('sendErr.textCut', { n: maxLength }));
  }

  return (
    <div ref={frame} className={styles.composer}>
      {isMentioning && (
        <MentionPopover
          contact={contact}
          onPick={(label) => {
            actions.mention(label);
            setMentioning(false);
            field.current?.focus();
          }}
          onClose={() => setMentioning(false)}
        />
      )}
      {replyTo && <ReplyBar did={did} replyTo={replyTo} onCancel={actions.cancelReply} />}
      {editing && <EditBar message={editing} onCancel={actions.cancelEdit} />}
      <ScheduledBar did={did} />
      <div className={styles.row}>
        {mayAttach && <AttachButton did={did} />}
        <TextArea
          ref={field}
          className={styles.field}
          label={placeholder}
          hideLabel
          placeholder={placeholder}
          value={text}
          onChange={change}
          maxRows={4}
          maxLength={maxLength}
          disabled={isMuted}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
          onBlur={actions.pause}
        />
        {isRecording || (mayAttach && !editing && !text.trim()) ? (
          <VoiceButton did={did} className={styles.send} />
        ) : (
          <IconButton
            label={t(editing ? 'common.save' : 'thread.send')}
            hint={later && t('thread.holdSend')}
            variant={text.trim() ? 'primary' : 'plain'}
            className={styles.send}
            disabled={isMuted || !text.trim()}
            // Keeps the focus in the text field, so that the phone's keyboard stays open.
            onMouseDown={(event) => event.preventDefault()}
            onClick={send}
            {...later}
          >
            {editing ? <Check size={22} /> : <SendHorizontal size={20} />}
          </IconButton>
        )}
      </div>
    </div>
  );
}

function AttachButton({ did }: { did: Did }) {
  const t = useT();
  const store = useStore();
  function open() {
    Haptics.light();
    openSheet(store, 'attach', { did });
  }
  return (
    <IconButton
      label={t('thread.moreAttach')}
      className={styles.attach}
      // Keeps the focus in the text field, so that the field gets the focus back when the sheet closes.
      onMouseDown={(event) => event.preventDefault()}
      onClick={open}
    >
      <Plus size={24} />
    </IconButton>
  );
}

/** The pasted picture, if any. Office programs add a picture of copied text, which is ignored. */
function pastedPicture({ types, files }: DataTransfer): File | undefined {
  if (types.includes('text/plain') && types.includes('text/html')) return undefined;
  return [...files].find(({ type }) => type.startsWith('image/'));
}

/**
 * Tells the toasts how high the composer is, so that they do not cover it. This only runs while there is a toast, because each change
 * restyles the whole page.
 */
function useHeightForToasts(frame: RefObject<HTMLElement | null>): void {
  const isWanted = useApp((state) => state.appToast !== null);
  useLayoutEffect(() => {
    if (!isWanted) return;
    const { current: composer } = frame;
    const { style } = document.documentElement;
    const observer = new ResizeObserver(() => style.setProperty('--composer-height', `${composer?.offsetHeight}px`));
    if (composer) observer.observe(composer);
    return () => {
      observer.disconnect();
      style.removeProperty('--composer-height');
    };
  }, [frame, isWanted]);
}

function useIsMuted(contact: Contact): boolean {
  const groups = useApp((state) => state.groups);
  const me = useApp((state) => state.myIdentity);
  const [, recheck] = useReducer((count: number) => count + 1, 0);
  const isMuted = Boolean(me && contact.isGroup && mayPost(contact, groups, me.did, sharedNow())?.toast);
  useEffect(() => {
    if (!isMuted) return;
    const timer = setInterval(recheck, MUTE_END_CHECK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [isMuted]);
  return isMuted;
}

function usePlaceholder({ did, isAi }: Contact, isMuted: boolean): string {
  const t = useT();
  const isMutedForOthers = useApp((state) => findGroup(state.groups, did)?.muteAll === true);
  if (isMuted) return t('group.muteAllActivePlaceholder');
  if (isAi) return t('thread.composerAi');
  return t('thread.composerShort') + (isMutedForOthers ? ` ${t('group.muteAllOwnerHint')}` : '');
}

/**
 * Focuses the text field when a thread opens, unless the user moves through the chat list by keyboard. Also focuses it when the user begins
 * to answer or edit a message, which is then the `target`.
 */
function useFieldFocus(field: Props['field'], target: MessageId | undefined): void {
  useEffect(() => {
    if (hasKeyboard() && !isChoosingRow()) field.current?.focus({ preventScroll: true });
  }, [field]);

  // Typing or pasting moves the focus to the text field, unless another control needs the keys. The browser then inserts the text there.
  useEffect(() => {
    function onKeyDown({ key, ctrlKey, metaKey, altKey }: globalThis.KeyboardEvent) {
      const isText = key.length === 1 && key !== ' ' && !altKey && (key === 'v' || !(ctrlKey || metaKey));
      const { activeElement } = document;
      const isFree = activeElement === document.body || activeElement?.closest('[role=log]') || isChoosingRow();
      if (isText && isFree) field.current?.focus({ preventScroll: true });
    }
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, [field]);

  useEffect(() => {
    if (target === undefined) return;
    const timer = setTimeout(() => {
      const { current } = field;
      current?.focus({ preventScroll: true });
      // Scrolls to the end of the text, where the user continues to write.
      current?.scrollTo({ top: current.scrollHeight });
    }, TEXT_FIELD_FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [target, field]);
}
