/*
 * Shows that a group has a meeting and lets the user join it. The record is looked up under the
 * normalized DID of the group, and the same record supplies the text and goes to `joinMeeting`, so
 * both speak of the same meeting. Without a record nothing is drawn.
 */
import { Phone, Video } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { Banner } from '../../ui';
import styles from './MeetingBanner.module.css';

/** The banner above the messages of a group that has a meeting, with a button to join. */
export function MeetingBanner({ did }: { did: Did }) {
  const t = useT();
  const { meetings } = useServices();
  const banner = useApp((state) => state.activeBanners[normalizeDid(did)]);
  // A meeting in another group counts too, because `joinMeeting` does nothing while the user has
  // one. The text stays visible then, and only the button is left out.
  const isMeeting = useApp((state) => state.meetingUi !== null);
  if (!banner) return null;
  const { mode, hostName, participantCount } = banner;
  const join = {
    label: t('thread.joinMeeting'),
    onPress() {
      Haptics.light();
      void meetings.joinMeeting(banner);
    },
  };
  const icon = (
    <span className={styles.icon}>
      <span className={styles.live} />
      {mode === 'video' ? <Video size={20} /> : <Phone size={20} />}
    </span>
  );
  return (
    <Banner wide tone="success" icon={icon} action={isMeeting ? undefined : join}>
      {t('meeting.ongoingBanner', { host: hostName, mode: t(mode === 'video' ? 'call.kindVideo' : 'call.kindAudio') })}
      {participantCount > 0 && ` · ${t('meeting.joinedCountPill', { count: participantCount })}`}
    </Banner>
  );
}
