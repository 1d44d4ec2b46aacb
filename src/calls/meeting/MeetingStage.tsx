/*
 * Arranges the participants in one of three ways. The voice view goes to `VoiceStage`, which also
 * shows members who are still awaited; the other two views show seats only. The enlarged view
 * falls back to the grid if there is nobody to enlarge or fewer than two seats. Outside the voice
 * view, `pinning` gives each tile its pin state and handler.
 */
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { sideways } from '../../ui';
import { MeetingAvatar } from './MeetingAvatar';
import { MeetingParticipantTile } from './MeetingParticipantTile';
import styles from './MeetingStage.module.css';
import type { Seat, Waiting } from './useSeats';

const MAX_PARTICIPANT_AND_INVITED_TILES_IN_VOICE_MEETING = 9;

type Props = {
  /** How the participants are arranged. "voice" is a circle of avatars, and is used in voice meetings while nobody sends video. */
  view: 'voice' | 'grid' | 'speaker';
  seats: readonly Seat[];
  waiting: readonly Waiting[];
  primary: Seat | undefined;
  pinnedDid: Did | null;
  onPin(did: Did): void;
};

/** Shows the participants of a meeting as a circle of avatars, as a grid, or with one of them enlarged. */
export function MeetingStage({ view, seats, waiting, primary, pinnedDid, onPin }: Props) {
  if (view === 'voice') return <VoiceStage seats={seats} waiting={waiting} />;
  // With a single seat there is nothing to choose between, so the handler is undefined and the
  // tile offers no pin.
  const pinning = ({ did }: Seat) => ({
    isPinned: pinnedDid === did,
    onTogglePin: seats.length > 1 ? () => onPin(did) : undefined,
  });
  if (view === 'grid' || !primary || seats.length < 2)
    return (
      <div className={styles.grid} data-count={seats.length}>
        {seats.map((seat) => (
          <MeetingParticipantTile key={seat.did} seat={seat} {...pinning(seat)} />
        ))}
      </div>
    );
  // The strip leaves out `primary` by comparing objects, not DIDs. `primary` therefore has to come
  // from this same `seats` array, or the participant would appear twice.
  return (
    <div className={styles.speaker}>
      <MeetingParticipantTile key={primary.did} seat={primary} {...pinning(primary)} />
      <div {...sideways} className={styles.strip}>
        {seats
          .filter((seat) => seat !== primary)
          .map((seat) => (
            <MeetingParticipantTile key={seat.did} seat={seat} variant="besideEnlarged" {...pinning(seat)} />
          ))}
      </div>
    </div>
  );
}

function VoiceStage({ seats, waiting }: Pick<Props, 'seats' | 'waiting'>) {
  const t = useT();
  // Seats take their places first and waiting members fill the rest: 4 seats leave 5 places, so of
  // 7 waiting members the first 5 are shown. This relies on at most 9 seats, because `slice`
  // counts a negative end from the back.
  const shown = waiting.slice(0, MAX_PARTICIPANT_AND_INVITED_TILES_IN_VOICE_MEETING - seats.length);
  // Waiting members count for the columns too: 2 seats and 3 waiting members make 5 and get three
  // columns, while 3 and 4 make 7 and get four.
  const count = seats.length + shown.length;
  return (
    <div className={styles.voice}>
      <p role="status">
        {seats.length === 1 ? t('meeting.voiceWaitingSub') : t('meeting.voiceSub', { count: seats.length })}
      </p>
      <div className={styles.circle} data-columns={count <= 2 ? 2 : count <= 6 ? 3 : 4}>
        {seats.map((seat) => (
          <MeetingParticipantTile key={seat.did} seat={seat} variant="voice" />
        ))}
        {shown.map(({ did, name }) => (
          <div key={did} className={styles.waiting}>
            <MeetingAvatar did={did} name={name} size={62} />
            <span className={styles.name}>{name}</span>
            <span className={styles.mark}>{t('meeting.waitingJoin')}</span>
          </div>
        ))}
      </div>
    </div>
  );
}
