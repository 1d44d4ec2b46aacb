import { Download, Pause, Play } from 'lucide-react';
import { type KeyboardEvent, useMemo, useRef, useState } from 'react';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { type MediaView, Spinner } from '../../ui';
import type { BubbleProps } from './FileCard';
import styles from './VoiceBubble.module.css';
import { estimatedSeconds, formatVoiceTime, waveformBars } from './waveform';

const VOICE_NOTE_PLAYBACK_RATES = [1, 1.5, 2];
const VOICE_NOTE_ARROW_KEY_SEEK_SECONDS = 5;
/** Some browsers find out how long a voice note is only when the app skips past its end. */
const SEEK_PAST_END_TO_FIND_DURATION_SECONDS = 1e7;

/** The voice note that is playing. It is paused when the user starts another one. */
let playingAudio: HTMLAudioElement | undefined;

type Props = BubbleProps & { view: MediaView; onForeign(): void };

export function VoiceBubble({ media, note, view, onForeign }: Props) {
  const t = useT();
  const player = usePlayer(media.size, onForeign);
  const { isPlaying, position, total, rate } = player;
  const bars = useMemo(() => waveformBars(`${media.name}${media.size}`), [media.name, media.size]);
  const name = media.name || t('media.voice');
  return (
    <span className={styles.voice}>
      {view.status === 'ready' && <audio src={view.url} preload="metadata" {...player.audio} />}
      <Start view={view} isPlaying={isPlaying} name={name} onToggle={player.toggle} />
      <button
        type="button"
        className={styles.rate}
        tabIndex={-1}
        title={t('media.playbackRate')}
        aria-label={`${t('media.playbackRate')}: ${rate}x`}
        onClick={player.nextRate}
      >
        {rate}x
      </button>
      {/* The slider has to come after all buttons. The left and right arrow keys move the focus from button to button, but on the slider they change the playback position, so they could not move the focus on from there. */}
      <span className={styles.track} data-own-touch="">
        <span className={styles.bars} aria-hidden="true">
          {bars.map((height, i) => (
            <i
              key={i}
              style={{ height: `${height}%` }}
              data-lit={position / total >= (i + 0.5) / bars.length || undefined}
            />
          ))}
        </span>
        <input
          type="range"
          min={0}
          max={total}
          step="any"
          value={position}
          tabIndex={-1}
          disabled={view.status !== 'ready'}
          aria-label={t('media.voice')}
          aria-valuetext={`${formatVoiceTime(position)} / ${formatVoiceTime(total)}`}
          onChange={(event) => player.seek(event.target.valueAsNumber)}
          onKeyDown={player.onTrackKey}
        />
      </span>
      <span className={styles.second}>
        {formatVoiceTime(isPlaying || position > 0 ? position : total)}
        {note && ` · ${note}`}
      </span>
      {view.status === 'failed' && (
        <span className={styles.problem} role="alert">
          {errorMessageFor(view.error, 'media.loadFail')}
        </span>
      )}
    </span>
  );
}

type StartProps = { view: MediaView; isPlaying: boolean; name: string; onToggle(): void };

function Start({ view, isPlaying, name, onToggle }: StartProps) {
  const t = useT();
  if (view.status === 'ready')
    return (
      <button
        type="button"
        className={styles.start}
        tabIndex={-1}
        aria-label={t(isPlaying ? 'media.pause' : 'media.play')}
        onClick={onToggle}
      >
        {isPlaying ? <Pause size={20} fill="currentColor" /> : <Play size={20} fill="currentColor" />}
      </button>
    );
  if (!('load' in view))
    return (
      <span className={styles.start}>
        <Spinner size={20} label={t('media.loading')} />
      </span>
    );
  return (
    <button
      type="button"
      className={styles.start}
      tabIndex={-1}
      aria-label={t('media.tapLoad', { name })}
      onClick={view.load}
    >
      <Download size={20} />
    </button>
  );
}

function usePlayer(bytes: number, onForeign: () => void) {
  const element = useRef<HTMLAudioElement>(null);
  const [isPlaying, setPlaying] = useState(false);
  const [position, setPosition] = useState(0);
  const [known, setKnown] = useState(0);
  const [rate, setRate] = useState(1);
  /**
   * Whether the player has measured how long the recording is. Browsers record voice notes without a duration, so the player jumps beyond
   * the end to find it. If that causes an error, the recording is loaded again, and its duration is only estimated.
   */
  const measuring = useRef<'later' | 'now' | 'over'>('later');
  // WebKit may report too short a duration until it has played the recording to its end. So the duration is at least the current position.
  const total = Math.max(position, known || estimatedSeconds(bytes));

  function seek(seconds: number) {
    const to = Math.min(total, Math.max(0, seconds));
    setPosition(to);
    if (element.current) element.current.currentTime = to;
  }

  return {
    ...{ isPlaying, position, total, rate, seek },

    toggle() {
      const audio = element.current;
      if (!audio) return;
      if (audio.paused) audio.play().catch(() => {});
      else audio.pause();
    },

    nextRate() {
      const next =
        VOICE_NOTE_PLAYBACK_RATES[(VOICE_NOTE_PLAYBACK_RATES.indexOf(rate) + 1) % VOICE_NOTE_PLAYBACK_RATES.length]!;
      setRate(next);
      if (element.current) element.current.playbackRate = next;
    },

    /**
     * On the slider, the left and right arrow keys change the playback position. Elsewhere in the message, they move the focus from button
     * to button.
     */
    onTrackKey(event: KeyboardEvent) {
      const step = { ArrowLeft: -VOICE_NOTE_ARROW_KEY_SEEK_SECONDS, ArrowRight: VOICE_NOTE_ARROW_KEY_SEEK_SECONDS }[
        event.key
      ];
      if (!step) return;
      event.preventDefault();
      event.stopPropagation();
      seek(position + step);
    },

    audio: {
      ref: element,
      onLoadedMetadata() {
        if (element.current?.duration !== Number.POSITIVE_INFINITY || measuring.current === 'over') return;
        measuring.current = 'now';
        element.current.currentTime = SEEK_PAST_END_TO_FIND_DURATION_SECONDS;
      },
      onDurationChange() {
        const { duration = 0 } = element.current ?? {};
        if (!Number.isFinite(duration) || duration <= 0) return;
        setKnown(duration);
        if (measuring.current !== 'now') return;
        measuring.current = 'over';
        element.current!.currentTime = 0;
      },
      onError() {
        if (measuring.current !== 'now') {
          // If the device has no loudspeaker, Firefox reports an error, but continues to play. So the recording only counts as unplayable
          // if the player has stopped.
          setTimeout(() => element.current?.paused && onForeign());
          return;
        }
        measuring.current = 'over';
        element.current?.load();
      },
      onTimeUpdate() {
        if (measuring.current !== 'now') setPosition(element.current?.currentTime ?? 0);
      },
      onPlay() {
        if (playingAudio !== element.current) playingAudio?.pause();
        playingAudio = element.current ?? undefined;
        setPlaying(true);
      },
      onPause: () => setPlaying(false),
      onEnded() {
        setPlaying(false);
        seek(0);
      },
    },
  };
}
