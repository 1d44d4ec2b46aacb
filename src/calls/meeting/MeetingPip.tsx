/*
 * Draws the minimized meeting: a face, the running time, the number of participants and a mute
 * button. The overlay chooses the seat and keeps the sound going, so this window can come and go
 * without interrupting anyone. Pressing it hands control back through `onExpand`.
 */
import { Maximize2 } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { classes } from '../../ui';
import { MeetingMuteButton, useHeardInCall } from '../MuteButton';
import { SmallWindow } from '../SmallWindow';
import { MeetingAvatar } from './MeetingAvatar';
import styles from './MeetingPip.module.css';
import { MeetingTime } from './MeetingTime';
import type { MeetingUi } from './meetingState';
import type { Seat } from './useSeats';

/**
 * `speakingNow` is true while anyone speaks, not just `primary`, so with a pinned participant the
 * mark on the face can stand for someone else. Without a `primary` the face is left out and the
 * rest stays.
 */
type Props = { meeting: MeetingUi; primary: Seat | undefined; speakingNow: boolean; onExpand(): void };

export function MeetingPip({ meeting, primary, speakingNow, onExpand }: Props) {
  const t = useT();
  const { toggleMute } = useServices().meetings;
  // A call can be minimized at the same time as the meeting. The extra class lets the stylesheet
  // treat the window differently when both are there.
  const isBesideCall = useApp((state) => state.callMinimized);
  const { groupName, muted, startedAt, participants } = meeting;
  const heard = useHeardInCall(muted);
  return (
    <SmallWindow
      label={groupName}
      expandLabel={t('meeting.expand')}
      onExpand={() => {
        Haptics.light();
        onExpand();
      }}
      className={classes(styles.pill, isBesideCall && styles.besideCall)}
    >
      <span className={styles.face} data-speaking={speakingNow || undefined}>
        {primary && <MeetingAvatar did={primary.did} name={primary.name} size={44} />}
        <span className={styles.live} />
      </span>
      <span className={styles.about}>
        <span className={styles.time}>
          <MeetingTime since={startedAt} />
          <Maximize2 size={14} aria-hidden="true" />
        </span>
        <span className={styles.count}>{heard ?? t('meeting.joinedCountPill', { count: participants.length })}</span>
      </span>
      <MeetingMuteButton muted={muted} onToggle={toggleMute} />
    </SmallWindow>
  );
}
