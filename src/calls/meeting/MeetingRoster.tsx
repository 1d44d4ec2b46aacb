/*
 * Lists the group in a bottom sheet, first the members who have a seat and then those still
 * awaited. Both lists come from the parent, so someone who joins changes sections with the next
 * render. The second section is left out when nobody is missing, and the sheet has no state of its
 * own.
 */
import { Crown, Mic, MicOff, Video, VideoOff } from 'lucide-react';
import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet, ListRow, Section, Tag } from '../../ui';
import { MeetingAvatar } from './MeetingAvatar';
import styles from './MeetingRoster.module.css';
import type { Seat, Waiting } from './useSeats';

/**
 * `isVideo` is the mode of the meeting. If it is false, no row shows a camera icon, whatever its
 * `isCamOn` says.
 */
type Props = { joined: readonly Seat[]; unjoined: readonly Waiting[]; isVideo: boolean; onClose(): void };

/** Lists the group members who have joined the meeting, and those who have not. */
export function MeetingRoster({ joined, unjoined, isVideo, onClose }: Props) {
  // In a joined row, muted goes before speaking: `data-on` is set only on the microphone of
  // someone who is not muted.
  const t = useT();
  return (
    <BottomSheet title={t('meeting.rosterTitle')} flush onClose={onClose}>
      <Section title={t('meeting.joinedGroup', { count: joined.length })}>
        {joined.map(({ did, name, isSelf, isHost, isMuted, isSpeaking, isCamOn }) => (
          <ListRow
            key={did}
            avatar={<MeetingAvatar did={did} name={name} size={36} />}
            title={isSelf ? `${name} ${t('meeting.me')}` : name}
            marks={
              isHost && (
                <Tag tone="accent">
                  <Crown size={12} aria-hidden="true" /> {t('meeting.host')}
                </Tag>
              )
            }
            right={
              <span className={styles.devices} aria-hidden="true">
                {isMuted ? <MicOff size={18} /> : <Mic size={18} data-on={isSpeaking || undefined} />}
                {isVideo && (isCamOn ? <Video size={18} /> : <VideoOff size={18} />)}
              </span>
            }
          />
        ))}
      </Section>
      {unjoined.length > 0 && (
        <Section title={t('meeting.notJoinedGroup', { count: unjoined.length })}>
          {unjoined.map(({ did, name }) => (
            <ListRow
              key={did}
              avatar={<MeetingAvatar did={did} name={name} size={36} />}
              title={name}
              right={<Tag>{t('meeting.waitingJoin')}</Tag>}
            />
          ))}
        </Section>
      )}
    </BottomSheet>
  );
}
