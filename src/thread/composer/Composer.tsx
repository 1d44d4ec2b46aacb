/** Where a message is written: the text field, and above it what the text answers or changes. */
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
import { type Closure, closureOf } from '../../messaging/conversationKind';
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

/** A closing sheet first gives the focus back to where it was. */
const FOCUS_DELAY_MS = 50;
/** So that a mute which ends gives the field back. */
const MUTE_CHECK_MS = 10_000;

type Props = { did: Did; actions: ComposerActions; field: RefObject<HTMLTextAreaElement | null> };

export const Composer = memo(function Composer(props: Props) {
  const t = useT();
  const contact = useThreadContact(props.did);
  const closure = useApp((state) => closureOf(state, contact));
  return closure ? (
    <>
      <ScheduledBar did={props.did} />
      <WordsLeft {...props} />
      <p className={styles.closed}>{t(WHY_CLOSED[closure])}</p>
    </>
  ) : (
    <OpenComposer {...props} contact={contact} />
  );
});

/** Whoever was put out in the middle of a sentence can still take it elsewhere. */
function WordsLeft({ did, actions }: Props) {
  const t = useT();
  const text = useApp(({ composer }) => (sameDid(composer.did, did) ? composer.text : ''));
  if (!text) return null;
  return (
    <div className={styles.left}>
      <TextArea label={t('chats.draft')} value={text} onChange={actions.type} maxRows={4} />
    </div>
  );
}

const WHY_CLOSED: Record<Closure, TextKey> = {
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

const LEADS_TO_NAMES = /^(Tab|ArrowUp|ArrowDown)$/;

function OpenComposer({ did, actions, field, contact }: Props & { contact: Contact }) {
  const t = useT();
  const store = useStore();
  const { messageSender, attachments, toast } = useServices();
  const { text, replyTo, editing } = useApp(({ composer }) => (sameDid(composer.did, did) ? composer : emptyComposer));
  const isMuted = useIsMuted(contact);
  /** Whoever speaks goes on, whatever becomes of the field beside the button. */
  const isRecording = useApp((state) => state.isRecording);
  const placeholder = usePlaceholder(contact, isMuted);
  const [isMentioning, setMentioning] = useState(false);
  const frame = useRef<HTMLDivElement>(null);
  const mayAttach = !contact.isAi && !isMuted;
  const maxLength = editing ? MAX_EDIT_LENGTH : MAX_TEXT_LENGTH;

  useFieldFocus(field, replyTo?.msgId ?? editing?.id);
  useToldHeight(frame);
  useEscape(actions.cancelReply, replyTo !== null);

  function change(next: string) {
    actions.type(next);
    setMentioning(contact.isGroup === true && asksForMention(next));
  }

  function send() {
    setMentioning(false);
    void messageSender.handleSend();
  }

  /** Instead of sending now. */
  const later = useLongPress(
    editing || !text.trim()
      ? undefined
      : () => {
          Haptics.medium();
          openSheet(store, 'scheduleSend', { did, draftText: text });
        },
  );

  /** While Chinese is being composed, Enter chooses a word. On touch screens it always breaks the line. */
  function onKeyDown(event: KeyboardEvent) {
    const isSending = isEnter(event) && !event.shiftKey && hasKeyboard();
    // Nobody means to send an "@" while it offers names.
    if (isMentioning && (isSending || LEADS_TO_NAMES.test(event.key)) && !event.shiftKey) {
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
    // The browser cuts a long text without a word, and the end of it lies out of sight.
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
            // The field keeps the focus, and with it the keyboard on the screen.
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
      // The focus stays in the field, and is there again after the sheet.
      onMouseDown={(event) => event.preventDefault()}
      onClick={open}
    >
      <Plus size={24} />
    </IconButton>
  );
}

/** Not the one that office programs lay beside the text that was copied. */
function pastedPicture({ types, files }: DataTransfer): File | undefined {
  if (types.includes('text/plain') && types.includes('text/html')) return undefined;
  return [...files].find(({ type }) => type.startsWith('image/'));
}

/**
 * Toasts that have to stand at the bottom keep clear of all that is written and answered here. Only while there is one: the browser
 * styles the whole page anew for it.
 */
function useToldHeight(frame: RefObject<HTMLElement | null>): void {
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
  const [, lookAgain] = useReducer((count: number) => count + 1, 0);
  const isMuted = Boolean(me && contact.isGroup && mayPost(contact, groups, me.did, sharedNow())?.toast);
  useEffect(() => {
    if (!isMuted) return;
    const timer = setInterval(lookAgain, MUTE_CHECK_MS);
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

/** With a keyboard one writes at once, but for somebody who goes from chat to chat beside the conversation. `target` is the message that is answered or edited: beginning that is a wish to write. */
function useFieldFocus(field: Props['field'], target: MessageId | undefined): void {
  useEffect(() => {
    if (hasKeyboard() && !isChoosingRow()) field.current?.focus({ preventScroll: true });
  }, [field]);

  // Letters, and what is pasted, are meant for the field unless something else waits for them: the key's own work then follows
  // there. Messages and chats wait for none, though the focus may be with them.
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
      // Writing goes on at the end, which may lie below what the field shows.
      current?.scrollTo({ top: current.scrollHeight });
    }, FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [target, field]);
}
