/*
 * Draws one seat as a tile. The avatar is always drawn, the picture follows if there is one, and
 * the line with the name and marks comes last. This content goes into one of two frames: a small
 * tile beside the enlarged one is itself the pin button, while the others are plain boxes, with a
 * separate pin button only in the `video` variant. The tile has no state and reports pinning to
 * its parent.
 */
import { Crown, Mic, MicOff, MonitorUp, Pin, PinOff, Unplug, Volume2 } from 'lucide-react';
import { useT } from '../../foundation/LocaleProvider';
import { classes, IconButton, Spinner } from '../../ui';
import { CallPicture } from '../CallPicture';
import { MeetingAvatar } from './MeetingAvatar';
import styles from './MeetingParticipantTile.module.css';
import type { Seat } from './useSeats';

/**
 * Avatar sizes in pixels. The keys are also the variant names and the class names looked up in the
 * stylesheet. `VoiceStage` draws waiting members at 62 as well, so a change of `voice` has to be
 * made there too.
 */
const MEETING_AVATAR_SIZE_BY_TILE_PX = { besideEnlarged: 40, voice: 62, video: 72 };

type Props = {
  seat: Seat;
  variant?: keyof typeof MEETING_AVATAR_SIZE_BY_TILE_PX;
  isPinned?: boolean;
  onTogglePin?(): void;
};

/** One participant of a meeting: their video, or their avatar if they send none. */
export function MeetingParticipantTile({ seat, variant = 'video', isPinned = false, onTogglePin }: Props) {
  const t = useT();
  const { did, name, connectionState, isSelf, isHost, isMuted, isSpeaking, isSharing, picture } = seat;
  const isBesideEnlarged = variant === 'besideEnlarged';
  const isConnecting = connectionState === 'new' || connectionState === 'connecting';
  // A WebRTC connection can recover from `disconnected` by itself, so the tile keeps its picture
  // and name and only adds a mark.
  const isLost = connectionState === 'failed' || connectionState === 'disconnected';

  // The user's own camera is mirrored, but not their shared screen, whose text would read
  // backwards. Speaking goes before muted, so one microphone mark is shown at most.
  const content = (
    <>
      <span className={styles.face}>
        <MeetingAvatar did={did} name={name} size={MEETING_AVATAR_SIZE_BY_TILE_PX[variant]} />
        {isConnecting && !isBesideEnlarged && (
          <span className={styles.connecting}>
            <Spinner size={14} />
            {t('meeting.connectingPeer')}
          </span>
        )}
      </span>
      {picture && (
        <CallPicture
          stream={picture}
          className={classes(styles.picture, isSelf && !isSharing && styles.mirrored, isSharing && styles.whole)}
        />
      )}
      <span className={styles.line}>
        {isSpeaking ? (
          <Volume2 size={14} className={styles.speaking} role="img" aria-label={t('meeting.speaking')} />
        ) : isMuted ? (
          <MicOff size={14} role="img" aria-label={t('meeting.mute')} />
        ) : (
          !isBesideEnlarged && <Mic size={14} aria-hidden="true" />
        )}
        <span className={styles.name}>
          {name}
          {isSelf && ` ${t('meeting.me')}`}
        </span>
        {isSharing && <MonitorUp size={14} role="img" aria-label={t('sharingScreen')} />}
        {isHost && <Crown size={14} className={styles.host} role="img" aria-label={t('meeting.host')} />}
        {isLost && (
          <Unplug size={14} className={styles.lost} role="img" aria-label={t('meeting.peerDisconnected', { name })} />
        )}
      </span>
    </>
  );
  // `undefined` leaves the attribute out. With `false`, React would write `data-speaking="false"`,
  // which a selector for the bare attribute still matches.
  const frame = {
    className: classes(styles.tile, styles[variant]),
    'data-speaking': isSpeaking || undefined,
    'data-participant': did,
  };
  // The whole tile is the button here, so `content` must not contain another one: HTML does not
  // allow a button inside a button.
  if (isBesideEnlarged && onTogglePin)
    return (
      <button type="button" {...frame} aria-pressed={isPinned} onClick={onTogglePin}>
        {content}
      </button>
    );
  return (
    <div {...frame}>
      {content}
      {onTogglePin && variant === 'video' && (
        <IconButton label={t(isPinned ? 'meeting.unpin' : 'meeting.pin')} className={styles.pin} onClick={onTogglePin}>
          {isPinned ? <PinOff size={18} /> : <Pin size={18} />}
        </IconButton>
      )}
    </div>
  );
}
