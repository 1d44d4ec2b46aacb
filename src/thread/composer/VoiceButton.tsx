/**
 * Hold the button to record a voice note, release it to send, slide up or left to cancel. Keyboards and screen readers cannot hold a
 * button, so there one press starts and the next one sends.
 */
import { Mic, SendHorizontal } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { Button, classes, IconButton, useEscape } from '../../ui';
import { formatVoiceTime } from '../media/waveform';
import type { Ending } from './recordVoice';
import styles from './VoiceButton.module.css';

const SLIDE_TO_CANCEL_RECORDING_PX = 72;
/**
 * If the button is released sooner than this, a screen reader has pressed it, and no finger: screen readers press and release a button
 * within 20 ms.
 */
const MAX_SCREEN_READER_PRESS_MS = 40;
const RECORDING_ANIMATION_BAR_COUNT = 12;

const loadRecorder = () => import('./recordVoice');

type Talk = {
  readonly end: AbortController;
  /** The finger or mouse button that holds the voice button down; null if the recording continues without being held. */
  pointer: { id: number; startX: number; startY: number } | null;
  readonly beganAt: number;
};

const isCancelling = ({ startX, startY }: NonNullable<Talk['pointer']>, { clientX, clientY }: PointerEvent) =>
  Math.max(startX - clientX, startY - clientY) >= SLIDE_TO_CANCEL_RECORDING_PX;

export function VoiceButton({ did, className }: { did: Did; className?: string }) {
  const t = useT();
  const store = useStore();
  const { attachments, messageSender } = useServices();
  const talk = useRef<Talk | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [phase, setPhase] = useState<'idle' | 'held' | 'cancelling' | 'free'>('idle');
  const isRecording = phase !== 'idle';

  /** Records a voice note for this conversation, even if the user has opened another conversation before the note is finished. */
  async function begin(pointer: Talk['pointer'], beganAt: number) {
    if (talk.current) return;
    const mine: Talk = { end: new AbortController(), pointer, beganAt };
    talk.current = mine;
    try {
      const { recordVoice } = await loadRecorder();
      const file = await recordVoice(mine.end.signal, () => setPhase(mine.pointer ? 'held' : 'free'));
      if (!file) return;
      const isCutOff = mine.end.signal.reason === ('keep' satisfies Ending);
      void attachments.sendVoice(did, file, isCutOff ? t('voice.endedByCall') : undefined);
    } catch (error) {
      messageSender.refuse(did, errorMessageFor(error, 'voice.noMic'), false);
    } finally {
      talk.current = null;
      setPhase('idle');
    }
  }

  const end = (how: Ending) => talk.current?.end.abort(how);
  useEscape(() => end('discard'), isRecording);

  /** The cancel button disappears when the recording ends, so the voice button gets the focus. */
  function cancel() {
    end('discard');
    button.current?.focus();
  }

  // When a call begins, the recording ends, because the other person in the call would hear what the user says. The voice note stays in the
  // conversation, but is not sent.
  const hasCall = useApp(({ callUi }) => Boolean(callUi));
  const isMicrophoneInCall = useApp(({ callUi, meetingUi }) => Boolean(callUi?.localStream ?? meetingUi));
  useEffect(() => {
    if (hasCall || isMicrophoneInCall) talk.current?.end.abort('keep' satisfies Ending);
  }, [hasCall, isMicrophoneInCall]);

  useEffect(() => {
    // Loads the code of the recorder before it is needed, so that the user can also record while offline.
    loadRecorder().catch(() => {});
    // If the user leaves the conversation, the recording ends and is sent, as if they had released the button.
    return () => talk.current?.end.abort('send' satisfies Ending);
  }, []);

  useEffect(() => {
    store.set('isRecording', isRecording);
    return () => store.set('isRecording', false);
  }, [store, isRecording]);

  const pointerOf = (event: PointerEvent) =>
    talk.current?.pointer?.id === event.pointerId ? talk.current.pointer : undefined;

  const isTooShortForFinger = ({ timeStamp }: PointerEvent | MouseEvent) =>
    talk.current !== null && timeStamp - talk.current.beganAt < MAX_SCREEN_READER_PRESS_MS;

  const handlers = {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      // Prevents this button from taking the focus. The text field keeps it, so that the phone's keyboard stays open.
      event.preventDefault();
      if (talk.current) return end('send');
      event.currentTarget.setPointerCapture(event.pointerId);
      void begin({ id: event.pointerId, startX: event.clientX, startY: event.clientY }, event.timeStamp);
    },
    onPointerMove(event: PointerEvent) {
      const pointer = pointerOf(event);
      if (!pointer || !isRecording) return;
      const next = isCancelling(pointer, event) ? 'cancelling' : 'held';
      if (next === 'cancelling' && phase !== next) Haptics.light();
      setPhase(next);
    },
    onPointerUp(event: PointerEvent) {
      const pointer = pointerOf(event);
      if (!pointer) return;
      if (!isTooShortForFinger(event)) return end(isCancelling(pointer, event) ? 'discard' : 'send');
      talk.current!.pointer = null;
      if (isRecording) setPhase('free');
    },
    // If the browser cancels the press, the event contains no valid position. So the finger's last known position decides whether the voice
    // note is sent or discarded.
    onPointerCancel: (event: PointerEvent) => pointerOf(event) && end(phase === 'cancelling' ? 'discard' : 'send'),
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
    onContextMenu: (event: MouseEvent) => event.preventDefault(),
    onKeyDown: (event: KeyboardEvent) => event.repeat && event.preventDefault(),
    onClick(event: MouseEvent) {
      // If a finger or the mouse caused this click, the pointer events before it have already started or ended the recording.
      if (event.detail !== 0 || isTooShortForFinger(event)) return;
      if (talk.current) end('send');
      else void begin(null, event.timeStamp);
    },
  };

  return (
    <>
      {isRecording && <Recording phase={phase} onCancel={cancel} />}
      <IconButton
        ref={button}
        label={t(phase === 'free' ? 'voice.stopSend' : 'voice.holdAria')}
        hint={phase === 'free' ? undefined : t('voice.holdHint')}
        className={classes(className, styles.button, isRecording && styles.recording)}
        data-cancelling={phase === 'cancelling' || undefined}
        {...handlers}
      >
        {phase === 'free' ? <SendHorizontal size={20} /> : <Mic size={22} />}
      </IconButton>
    </>
  );
}

function Recording({ phase, onCancel }: { phase: 'held' | 'cancelling' | 'free'; onCancel(): void }) {
  const t = useT();
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => setSeconds((count) => count + 1), 1_000);
    return () => clearInterval(timer);
  }, []);
  return (
    <div className={styles.card} data-cancelling={phase === 'cancelling' || undefined}>
      {phase === 'free' ? (
        <span>{t('voice.tapSend', { n: seconds })}</span>
      ) : (
        <span role="status">{t(phase === 'held' ? 'voice.releaseSend' : 'voice.releaseCancel')}</span>
      )}
      {phase === 'free' ? (
        <Button small className={styles.cancel} onClick={onCancel}>
          {t('common.cancel')}
        </Button>
      ) : (
        <>
          <span className={styles.bars} aria-hidden="true">
            {Array.from({ length: RECORDING_ANIMATION_BAR_COUNT }, (_, i) => (
              <i key={i} style={{ animationDelay: `${i * 0.05}s` }} />
            ))}
          </span>
          <span className={styles.time}>{formatVoiceTime(seconds)}</span>
        </>
      )}
    </div>
  );
}
