/**
 * Hold to talk, let go to send, slide up or left to cancel. Keyboards and screen readers cannot hold a button: one press begins, and
 * the next one sends.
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

const CANCEL_SLIDE_PX = 72;
/** Screen readers press and release within 20 ms. A finger takes longer. */
const SHORTEST_TOUCH_MS = 40;
const BARS = 12;

const loadRecorder = () => import('./recordVoice');

type Talk = {
  readonly end: AbortController;
  /** Null when nobody holds the button. */
  pointer: { id: number; startX: number; startY: number } | null;
  readonly beganAt: number;
};

const isCancelling = ({ startX, startY }: NonNullable<Talk['pointer']>, { clientX, clientY }: PointerEvent) =>
  Math.max(startX - clientX, startY - clientY) >= CANCEL_SLIDE_PX;

export function VoiceButton({ did, className }: { did: Did; className?: string }) {
  const t = useT();
  const store = useStore();
  const { attachments, messageSender } = useServices();
  const talk = useRef<Talk | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [phase, setPhase] = useState<'idle' | 'held' | 'cancelling' | 'free'>('idle');
  const isRecording = phase !== 'idle';

  /** What was said belongs to this conversation, whichever is open when it is ready. */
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

  /** The button for it goes with the recording, and the focus must not go with that button. */
  function cancel() {
    end('discard');
    button.current?.focus();
  }

  // Whoever is called has something else to say, and a call hears what is meant for the recording.
  const isCalled = useApp(({ callUi }) => Boolean(callUi));
  const isHeard = useApp(({ callUi, meetingUi }) => Boolean(callUi?.localStream ?? meetingUi));
  useEffect(() => {
    if (isCalled || isHeard) talk.current?.end.abort('keep' satisfies Ending);
  }, [isCalled, isHeard]);

  useEffect(() => {
    // Comes while nobody waits for it, and is there when the network is not.
    loadRecorder().catch(() => {});
    // Leaving the conversation is like letting go.
    return () => talk.current?.end.abort('send' satisfies Ending);
  }, []);

  useEffect(() => {
    store.set('isRecording', isRecording);
    return () => store.set('isRecording', false);
  }, [store, isRecording]);

  const pointerOf = (event: PointerEvent) =>
    talk.current?.pointer?.id === event.pointerId ? talk.current.pointer : undefined;

  const isTooShortForTouch = ({ timeStamp }: PointerEvent | MouseEvent) =>
    talk.current !== null && timeStamp - talk.current.beganAt < SHORTEST_TOUCH_MS;

  const handlers = {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      // The field keeps the focus, and with it the keyboard on the screen.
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
      if (!isTooShortForTouch(event)) return end(isCancelling(pointer, event) ? 'discard' : 'send');
      talk.current!.pointer = null;
      if (isRecording) setPhase('free');
    },
    // Its position says nothing: the last one that was real counts.
    onPointerCancel: (event: PointerEvent) => pointerOf(event) && end(phase === 'cancelling' ? 'discard' : 'send'),
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
    onContextMenu: (event: MouseEvent) => event.preventDefault(),
    onKeyDown: (event: KeyboardEvent) => event.repeat && event.preventDefault(),
    onClick(event: MouseEvent) {
      // The pointer events before this click have done everything.
      if (event.detail !== 0 || isTooShortForTouch(event)) return;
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
            {Array.from({ length: BARS }, (_, i) => (
              <i key={i} style={{ animationDelay: `${i * 0.05}s` }} />
            ))}
          </span>
          <span className={styles.time}>{formatVoiceTime(seconds)}</span>
        </>
      )}
    </div>
  );
}
