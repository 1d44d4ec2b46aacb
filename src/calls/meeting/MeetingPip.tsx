import { Maximize2, Mic, MicOff } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { IconButton } from '../../ui';
import { MeetingAvatar } from './MeetingAvatar';
import styles from './MeetingPip.module.css';
import { MeetingTime } from './MeetingTime';
import type { MeetingUi } from './meetingState';
import type { Seat } from './useSeats';

type Props = { meeting: MeetingUi; primary: Seat | undefined; speakingNow: boolean; onExpand(): void };

/** The meeting beside the chats, which stay in use. */
export function MeetingPip({ meeting, primary, speakingNow, onExpand }: Props) {
  const t = useT();
  const { toggleMute } = useServices().meetings;
  const isBesideCall = useApp((state) => state.callMinimized);
  const { groupName, muted, startedAt, participants } = meeting;
  return (
    <section className={styles.pill} aria-label={groupName} data-beside-call={isBesideCall || undefined}>
      {/* All of it that is no other button. */}
      <button
        type="button"
        className={styles.ground}
        aria-label={t('meeting.expand')}
        title={t('meeting.expand')}
        onClick={() => {
          Haptics.light();
          onExpand();
        }}
      />
      <span className={styles.face} data-speaking={speakingNow || undefined}>
        {primary && <MeetingAvatar did={primary.did} name={primary.name} size={44} />}
        <span className={styles.live} />
      </span>
      <span className={styles.about}>
        <span className={styles.time}>
          <MeetingTime since={startedAt} />
          <Maximize2 size={14} aria-hidden="true" />
        </span>
        <span className={styles.count}>{t('meeting.joinedCountPill', { count: participants.length })}</span>
      </span>
      <IconButton
        label={t(muted ? 'call.unmute' : 'call.mute')}
        variant={muted ? 'primary' : 'filled'}
        onClick={() => {
          Haptics.light();
          toggleMute();
        }}
      >
        {muted ? <MicOff size={20} /> : <Mic size={20} />}
      </IconButton>
    </section>
  );
}
