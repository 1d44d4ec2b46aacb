/*
 * Draws the user's meeting and holds the view state that has to outlast a switch between full
 * screen and small window: who speaks, who spoke last, who is pinned, and whether one participant
 * is enlarged. One voice component per seat reports speech to `hear`; the resulting set goes into
 * `useSeats`, and the seats feed the voices and the room. One seat is chosen as `primary`, which
 * the stage can enlarge and the small window shows as its face. `Room` keeps only the open state
 * of its two sheets, so minimizing closes them, and it sends changes of the view back up through
 * callbacks.
 */
import { LayoutGrid, Lock, Minimize2, Presentation, Users } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { FullScreenLayer, IconButton, useCloseLayer } from '../../ui';
import { useOpensByItself } from '../useOpensByItself';
import { EndMeetingSheet } from './EndMeetingSheet';
import styles from './GroupMeetingOverlay.module.css';
import { MeetingControls } from './MeetingControls';
import { MeetingPip } from './MeetingPip';
import { MeetingRoster } from './MeetingRoster';
import { MeetingStage } from './MeetingStage';
import { MeetingTime } from './MeetingTime';
import { MeetingVoice } from './MeetingVoice';
import type { MeetingUi } from './meetingState';
import { type Seat, useSeats, useWaiting } from './useSeats';

/**
 * The starting value of `speaking`. Every mount can share it, because `hear` builds a new set and
 * leaves the old one unchanged.
 */
const NO_SPEAKERS: ReadonlySet<Did> = new Set();

/** A meeting, on the full screen or in a small window. The sound goes on in both. */
export function GroupMeetingOverlay({ meeting }: { meeting: MeetingUi }) {
  const store = useStore();
  const isMinimized = useApp((state) => state.meetingMinimized);
  const opensByItself = useOpensByItself(isMinimized);
  const setMinimized = (next: boolean) => store.set('meetingMinimized', next);
  const [speaking, setSpeaking] = useState(NO_SPEAKERS);
  // Stays set after this participant falls silent, so that a pause does not change who is
  // enlarged. If they leave, `seatOf` finds no seat for them and the next choice applies.
  const [lastSpeaker, setLastSpeaker] = useState<Did | null>(null);
  const [pinnedDid, setPinnedDid] = useState<Did | null>(null);
  const [isSpeakerView, setSpeakerView] = useState(false);
  const seats = useSeats(meeting, speaking);
  const { screenSharingDid } = meeting;

  // A shared screen is shown enlarged.
  useEffect(() => {
    // This only turns the enlarged view on. When sharing ends, the view stays as it is, and the
    // user can return to the grid while the same screen is still shared, because the effect runs
    // only when `screenSharingDid` changes.
    if (screenSharingDid) setSpeakerView(true);
  }, [screenSharingDid]);

  const seatOf = (did: Did | null) => seats.find((seat) => sameDid(seat.did, did));
  // A shared screen goes before the pin, and the pin before the last speaker. If B is pinned and C
  // spoke last, B is primary; when A shares a screen, A is, and when A stops, B is again. The
  // result is undefined only if there are no seats.
  const primary = seatOf(screenSharingDid) ?? seatOf(pinnedDid) ?? seatOf(lastSpeaker) ?? seats[0];

  function hear(did: Did, isSpeaking: boolean) {
    // Starts from the previous set, because several voices can report before the next render.
    // React needs a new set to notice the change, and a DID that is added twice still counts once.
    setSpeaking((old) => new Set(isSpeaking ? [...old, did] : [...old].filter((other) => other !== did)));
    if (isSpeaking) setLastSpeaker(did);
  }

  return (
    <>
      {seats.map((seat) => (
        <MeetingVoice
          key={seat.did}
          participant={seat}
          isSelf={seat.isSelf}
          muted={meeting.muted}
          speakerOn={meeting.speakerOn}
          onSpeakingChange={(isSpeaking) => hear(seat.did, isSpeaking)}
        />
      ))}
      {isMinimized ? (
        <MeetingPip
          meeting={meeting}
          primary={primary}
          speakingNow={speaking.size > 0}
          onExpand={() => setMinimized(false)}
        />
      ) : (
        <FullScreenLayer
          label={meeting.groupName}
          stage
          unfocused
          unasked={opensByItself}
          onClose={() => setMinimized(true)}
        >
          <Room
            {...{ meeting, seats, primary, pinnedDid, isSpeakerView }}
            onSpeakerView={setSpeakerView}
            onPin={(did) => {
              Haptics.light();
              // A second press on the same participant removes the pin. The enlarged view is
              // turned on in both cases, so unpinning moves on to the next choice for `primary`
              // and does not bring back the grid.
              setPinnedDid((old) => (old === did ? null : did));
              setSpeakerView(true);
            }}
          />
        </FullScreenLayer>
      )}
    </>
  );
}

type RoomProps = {
  meeting: MeetingUi;
  seats: readonly Seat[];
  primary: Seat | undefined;
  pinnedDid: Did | null;
  isSpeakerView: boolean;
  onSpeakerView(isOn: boolean): void;
  onPin(did: Did): void;
};

function Room({ meeting, seats, primary, pinnedDid, isSpeakerView, onSpeakerView, onPin }: RoomProps) {
  const t = useT();
  const { meetings } = useServices();
  const minimize = useCloseLayer();
  const waiting = useWaiting(meeting);
  const [isRosterOpen, setRosterOpen] = useState(false);
  // Opened for the host only, who gets a sheet before anything ends. For another member the same
  // button leaves the meeting at once.
  const [isEndOpen, setEndOpen] = useState(false);
  const { mode, groupName, isHost, startedAt, screenSharingDid } = meeting;
  // An audio meeting stops counting as a voice meeting as soon as someone sends a picture or
  // shares a screen. The stage then changes from the circle to tiles, and with two or more seats
  // the button for the view appears.
  const isVoice = mode === 'audio' && !screenSharingDid && !seats.some(({ picture }) => picture);
  const withTap = (action: () => void) => () => {
    Haptics.light();
    action();
  };

  return (
    <div className={styles.room}>
      <header className={styles.header}>
        <IconButton label={t('meeting.minimize')} onClick={withTap(minimize)}>
          <Minimize2 size={22} />
        </IconButton>
        <div className={styles.about}>
          <h2 className={styles.name}>
            <Lock size={14} role="img" aria-label={t('meeting.e2eeBadge')} />
            <span>{groupName}</span>
          </h2>
          <p className={styles.status}>
            {t(mode === 'video' ? 'meeting.videoMeetingTitle' : 'meeting.audioCallTitle')}{' '}
            <MeetingTime since={startedAt} /> · {t('meeting.memberCount', { count: seats.length })}
          </p>
        </div>
        {!isVoice && seats.length > 1 && (
          <IconButton
            label={t(isSpeakerView ? 'meeting.viewGrid' : 'meeting.viewSpeaker')}
            onClick={withTap(() => onSpeakerView(!isSpeakerView))}
          >
            {isSpeakerView ? <LayoutGrid size={22} /> : <Presentation size={22} />}
          </IconButton>
        )}
        <IconButton label={`${t('meeting.rosterTitle')} ${seats.length}`} onClick={withTap(() => setRosterOpen(true))}>
          <Users size={22} />
          <span className={styles.count}>{seats.length}</span>
        </IconButton>
      </header>
      <MeetingStage
        {...{ seats, waiting, primary, pinnedDid, onPin }}
        view={isVoice ? 'voice' : isSpeakerView ? 'speaker' : 'grid'}
      />
      <MeetingControls
        meeting={meeting}
        onMembers={() => setRosterOpen(true)}
        onEnd={() => (isHost ? setEndOpen(true) : void meetings.leaveMeeting())}
      />
      {isRosterOpen && (
        <MeetingRoster
          joined={seats}
          unjoined={waiting}
          isVideo={mode === 'video'}
          onClose={() => setRosterOpen(false)}
        />
      )}
      {isEndOpen && <EndMeetingSheet onClose={() => setEndOpen(false)} />}
    </div>
  );
}
