/** Where the user writes a message. If they are answering or editing a message, that message is shown above the text field. */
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
import { MAX_MESSAGE_TEXT_LENGTH } from '../../protocol/messageEnvelope';
import { IconButton, isChoosingRow, isEnter, TextArea, useEscape, useLongPress } from '../../ui';
import styles from './Composer.module.css';
import { EditBar, ReplyBar, ScheduledBar } from './ComposerBars';
import { asksForMention, type ComposerActions } from './composerActions';
import { hasKeyboard } from './hasKeyboard';
import { MentionPopover } from './MentionPopover';
import { useThreadContact } from './useThreadContact';
import { VoiceButton } from './VoiceButton';

/**
 * When a sheet closes, it gives the focus back to the element that had it before. So to get the focus after a sheet, the text field has to
 * wait for this long.
 */
const FOCUS_MESSAGE_FIELD_AFTER_SHEET_CLOSES_MS = 50;
/** While the user is muted in a group, the composer checks this often whether the mute has ended. */
const CHECK_IF_GROUP_STILL_MUTES_USER_INTERVAL_MS = 10_000;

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

/** If the user can no longer write in this conversation, but has an unfinished text there, shows that text, so that they can copy it. */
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

const KEYS_THAT_FOCUS_MENTION_LIST = /^(Tab|ArrowUp|ArrowDown)$/;

function OpenComposer({ did, actions, field, contact }: Props & { contact: Contact }) {
  const t = useT();
  const store = useStore();
  const { messageSender, attachments, toast } = useServices();
  const { text, replyTo, editing } = useApp(({ composer }) => (sameDid(composer.did, did) ? composer : emptyComposer));
  const isMuted = useIsMuted(contact);
  /**
   * While the user records a voice note, the voice button stays in place of the send button, even if another tab puts text into the text
   * field.
   */
  const isRecording = useApp((state) => state.isRecording);
  const placeholder = usePlaceholder(contact, isMuted);
  const [isMentioning, setMentioning] = useState(false);
  const frame = useRef<HTMLDivElement>(null);
  const mayAttach = !contact.isAi && !isMuted;
  const maxLength = editing ? MAX_EDIT_LENGTH : MAX_MESSAGE_TEXT_LENGTH;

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

  /** A long press on the send button lets the user choose when the message is sent. */
  const later = useLongPress(
    editing || !text.trim()
      ? undefined
      : () => {
          Haptics.medium();
          openSheet(store, 'scheduleSend', { did, draftText: text });
        },
  );

  /**
   * On a device with a keyboard, Enter sends the message, and on a touch screen it starts a new line. While the user composes Chinese
   * characters, Enter belongs to the input method.
   */
  function onKeyDown(event: KeyboardEvent) {
    const isSending = isEnter(event) && !event.shiftKey && hasKeyboard();
    // While the list of names after "@" is open, Enter moves the focus to the list instead of sending the message.
    if (isMentioning && (isSending || KEYS_THAT_FOCUS_MENTION_LIST.test(event.key)) && !event.shiftKey) {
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
    // If a pasted text is too long, the browser cuts it off without a warning. So tell the user.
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
            // Prevents the send button from taking the focus. The text field keeps it, so that the phone's keyboard stays open.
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
      // Prevents this button from taking the focus. The text field keeps it, and gets it back when the sheet closes.
      onMouseDown={(event) => event.preventDefault()}
      onClick={open}
    >
      <Plus size={24} />
    </IconButton>
  );
}

/**
 * The picture that the user pasted, if any. If the user copies text in an office program, that program adds a picture of the text, which is
 * ignored here.
 */
function pastedPicture({ types, files }: DataTransfer): File | undefined {
  if (types.includes('text/plain') && types.includes('text/html')) return undefined;
  return [...files].find(({ type }) => type.startsWith('image/'));
}

/**
 * Tells the styles of toasts how high the composer is, so that a toast does not cover it. This only runs while a toast is shown, because
 * each new height makes the browser restyle the whole page.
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
    const timer = setInterval(recheck, CHECK_IF_GROUP_STILL_MUTES_USER_INTERVAL_MS);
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
 * Focuses the text field when a thread opens, unless the user is moving through the chat list by keyboard. Also focuses it when the user
 * begins to answer or edit a message. `target` is the id of that message.
 */
function useFieldFocus(field: Props['field'], target: MessageId | undefined): void {
  useEffect(() => {
    if (hasKeyboard() && !isChoosingRow()) field.current?.focus({ preventScroll: true });
  }, [field]);

  // If the user types or pastes while no other control needs the keys, the text field gets the focus, and the browser inserts the text
  // there.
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
      // Scrolls to the end of a long text, because that is where the user continues to write.
      current?.scrollTo({ top: current.scrollHeight });
    }, FOCUS_MESSAGE_FIELD_AFTER_SHEET_CLOSES_MS);
    return () => clearTimeout(timer);
  }, [target, field]);
}
