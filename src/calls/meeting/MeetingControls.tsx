/*
 * Draws the row of meeting buttons from `meeting` and keeps no state of its own. Microphone,
 * camera, loudspeaker and screen go straight to the `meetings` service, and the buttons change
 * when new meeting state comes in. The member list and leaving are left to the parent, which draws
 * the sheets they may open. The camera button exists only in video meetings.
 */
import {
  Mic,
  MicOff,
  MonitorUp,
  MonitorX,
  PenTool,
  PhoneOff,
  Users,
  Video,
  VideoOff,
  Volume1,
  Volume2,
} from 'lucide-react';
import { useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { ensureSheetOpen } from '../../foundation/sheets';
import { Control } from '../CallControls';
import { useHeardInCall } from '../MuteButton';
import styles from './MeetingControls.module.css';
import type { MeetingUi } from './meetingState';

type Props = { meeting: MeetingUi; onMembers(): void; onEnd(): void };

/** The buttons of a meeting: microphone, camera, loudspeaker, screen, whiteboard, members, and leaving. */
export function MeetingControls({ meeting, onMembers, onEnd }: Props) {
  const t = useT();
  const store = useStore();
  const { meetings } = useServices();
  const { mode, muted, camOff, speakerOn, isScreenSharing, isHost, groupId, groupName, participants } = meeting;
  // When `heard` has a text, it replaces the usual label of the microphone button. The `name`
  // keeps the action and adds `heard` after a dot, so the action is still named. Without it,
  // `filter(Boolean)` drops the empty part and no dot is left over.
  const heard = useHeardInCall(muted);
  return (
    <div className={styles.controls}>
      <Control
        label={heard ?? t(muted ? 'meeting.btnUnmute' : 'meeting.btnMute')}
        name={[t(muted ? 'call.unmute' : 'call.mute'), heard].filter(Boolean).join(' · ')}
        isOn={muted}
        onPress={meetings.toggleMute}
      >
        {muted ? <MicOff /> : <Mic />}
      </Control>
      {mode === 'video' && (
        <Control
          label={t(camOff ? 'meeting.btnCamOn' : 'meeting.btnCamOff')}
          name={t(camOff ? 'call.camOn' : 'call.camOff')}
          isOn={camOff}
          onPress={meetings.toggleCam}
        >
          {camOff ? <VideoOff /> : <Video />}
        </Control>
      )}
      <Control
        label={t(speakerOn ? 'meeting.speakerOn' : 'meeting.speakerOff')}
        name={t(speakerOn ? 'call.speakerOn' : 'call.speakerOff')}
        isOn={speakerOn}
        onPress={meetings.toggleSpeaker}
      >
        {speakerOn ? <Volume2 /> : <Volume1 />}
      </Control>
      <Control
        label={t(isScreenSharing ? 'stopShare' : 'shareScreen')}
        isOn={isScreenSharing}
        onPress={() => void meetings.toggleScreenShare()}
      >
        {isScreenSharing ? <MonitorX /> : <MonitorUp />}
      </Control>
      <Control
        label={t('whiteboard.collabBtn')}
        onPress={() => {
          // The whiteboard sheet may be open already, and then clearing this flag is what the
          // press changes. `chatId` has to be the id of the group, because the meeting opens the
          // board under that id and sends only strokes that carry it.
          store.set('isBoardAside', false);
          ensureSheetOpen(store, 'whiteboard', { chatId: groupId, chatName: groupName });
        }}
      >
        <PenTool />
      </Control>
      <Control label={`${t('meeting.membersBtn')} (${participants.length})`} onPress={onMembers}>
        <Users />
      </Control>
      <Control
        label={t(isHost ? 'meeting.exitHost' : 'meeting.exitMember')}
        tone="danger"
        tap="warning"
        onPress={onEnd}
      >
        <PhoneOff />
      </Control>
    </div>
  );
}
