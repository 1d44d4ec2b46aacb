/**
 * The live broadcast in which the user speaks or listens. It exists only on this device: nothing is sent yet, and the number of listeners
 * is an estimate.
 */
import { acquireCallMedia, isScreenShareSupported, stopStream } from '../../calls/link/capture';
import { Haptics } from '../../device/haptics';
import type { Store } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import type { Did, GroupId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { createLiveRoomPolicy } from './liveRoomPolicy';
import type { LiveRoomState } from './liveRoomState';

/** How many listeners a live broadcast is assumed to have before the user joins it. This device cannot count them. */
const ASSUMED_LISTENERS_BEFORE_USER_JOINS_LIVE_BROADCAST = 5;

type Mode = LiveRoomState['mode'];
type Room = { groupId: GroupId; groupName: string; mode?: Mode };
type Host = Room & { title?: string; myDid: Did; myName: string; isGroupOwner?: boolean };
type Listener = Room & { roomId: string; title: string; hostDid: Did; hostName: string };
type Outcome = { success: true } | { success: false; error: string };

async function capture(mode: Mode, signal: AbortSignal): Promise<MediaStream | null> {
  if (mode === 'audio') return acquireCallMedia('audio', { signal });
  if (mode !== 'screen') return null;
  if (!isScreenShareSupported()) throw new Error(translate('live.noScreen'));
  const stream = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: true });
  if (signal.aborted) stopStream(stream);
  signal.throwIfAborted();
  return stream;
}

export function createLiveRoom({ store }: { store: Store }) {
  const policy = createLiveRoomPolicy();
  /** Set while the browser asks the user for the microphone or screen. Aborting it cancels the start of the live broadcast. */
  let starting: AbortController | null = null;

  const getState = () => store.get().liveRoom;
  /** Closes the microphone of the current live broadcast. Then joins `room`, or none if it is null. */
  function enter(room: LiveRoomState | null) {
    stopStream(getState()?.localStream);
    store.set('liveRoom', room);
  }
  function cancelStart() {
    starting?.abort();
    starting = null;
  }

  return {
    getState,
    grantHostPrivilege: policy.grantHostPrivilege,

    async startBroadcast({ mode = 'audio', title, myDid, myName, isGroupOwner, ...room }: Host): Promise<Outcome> {
      const permission = policy.canStartBroadcast({ myDid, isGroupOwner });
      if (!permission.allowed) {
        Haptics.warning();
        return { success: false, error: permission.reason };
      }
      cancelStart();
      const start = new AbortController();
      starting = start;
      try {
        const localStream = await capture(mode, start.signal);
        const startedAt = sharedNow();
        enter({
          roomId: `live_${room.groupId}_${startedAt}`,
          groupId: room.groupId,
          groupName: room.groupName,
          title: title || translate('live.defaultTitle'),
          hostDid: myDid,
          hostName: myName,
          isHost: true,
          isActive: true,
          mode,
          audienceCount: 1,
          isMuted: false,
          isScreenSharing: mode === 'screen',
          localStream,
          startedAt,
        });
        Haptics.trigger('success');
        return { success: true };
      } catch (error) {
        const reason = error instanceof Error ? error.message : String(error);
        return { success: false, error: translate('live.mediaFailed', { reason }) };
      } finally {
        if (starting === start) starting = null;
      }
    },

    joinBroadcast({ mode = 'audio', ...room }: Listener): Outcome {
      const known = getState()?.audienceCount ?? ASSUMED_LISTENERS_BEFORE_USER_JOINS_LIVE_BROADCAST;
      const permission = policy.canJoinAudience(known);
      if (!permission.allowed) {
        Haptics.warning();
        return { success: false, error: permission.reason };
      }
      cancelStart();
      enter({
        ...room,
        isHost: false,
        isActive: true,
        mode,
        audienceCount: known + 1,
        isMuted: true,
        isScreenSharing: false,
        localStream: null,
        startedAt: sharedNow(),
      });
      Haptics.light();
      return { success: true };
    },

    /** Mutes or unmutes the user's microphone, if the user is the one who speaks in the live broadcast. */
    toggleMute(): void {
      const room = getState();
      if (!room?.isHost || !room.localStream) return;
      for (const track of room.localStream.getAudioTracks()) track.enabled = room.isMuted;
      store.set('liveRoom', { ...room, isMuted: !room.isMuted });
      Haptics.light();
    },

    leaveBroadcast(): void {
      cancelStart();
      enter(null);
      Haptics.medium();
    },

    /** Leaves the live broadcast when the account is closed, without vibration. */
    end(): void {
      cancelStart();
      enter(null);
    },
  };
}

export type LiveRoom = ReturnType<typeof createLiveRoom>;

declare module '../../foundation/app' {
  interface Services {
    liveRoom: LiveRoom;
  }
}
