/** Connects a call, and updates or ends it when the connection changes. */
import type { TextKey } from '../foundation/texts/catalogs';
import { translate } from '../foundation/translate';
import type { Call } from './call';
import { createCallRenegotiation } from './callRenegotiation';
import { type CallSession, createCallSession } from './callSession';
import type { CallUiState } from './callState';
import type { LinkState } from './link/PeerLink';

const END_CALL_IF_NOT_RECONNECTED_AFTER_MS = 12_000;

type Deps = {
  servers(): Promise<readonly RTCIceServer[]>;
  /** The state of the call on the screen. Null if this call is not shown any more. */
  ui(): CallUiState | null;
  change(changes: Partial<CallUiState>): void;
  fail(key: TextKey): void;
  /** Called when the other person ends the call or closes the app. */
  onOtherSideLeft(): void;
  routeSound(speaker: boolean): void;
  now(): number;
};

/** Opens the connection of a call. Rejects if the call ends meanwhile. */
export async function connectCall(call: Call, { servers, ui, change, fail, onOtherSideLeft, routeSound, now }: Deps) {
  const iceServers = await servers();
  call.signal.throwIfAborted();
  const session: CallSession = createCallSession({
    signal: call.signal,
    iceServers,
    // If both sides send a connection offer at the same time, the caller's offer counts.
    withdrawsCrossingOffer: call.role === 'callee',
    onCandidate: (candidate) => void call.send({ action: 'ice', candidate }),
    onRemoteStream: (remoteStream) => change({ remoteStream }),
    onLocalStream: (localStream) => change({ localStream }),
    onScreenShareEnded: () => change({ isScreenSharing: false }),
    onQuality: ({ quality }) => change({ networkQuality: quality }),
    onState,
    onClosed: onOtherSideLeft,
  });
  const renegotiation = createCallRenegotiation({
    now,
    async restart() {
      let isSent = Promise.resolve(false);
      change({ note: translate('call.reconnecting') });
      await session.link.offer(
        (sdp) => {
          isSent = call.send({ action: 'renegotiate', sdp, renegotiateType: 'offer' });
        },
        { iceRestart: true },
      );
      return isSent;
    },
  });
  const { muted = false, camOff = false } = ui() ?? {};
  session.setMuted(muted);
  session.setCamOff(camOff);
  for (const candidate of call.earlyCandidates.splice(0)) void session.link.addCandidate(candidate);
  Object.assign(call, { session, renegotiation: { ...renegotiation, settled } });

  const startReconnectTimeout = () =>
    call.after(END_CALL_IF_NOT_RECONNECTED_AFTER_MS, 'lost', () => fail('call.callDisconnected'));

  /** Called when both devices have agreed on how to connect again. If they are not connected soon afterwards, the call ends. */
  function settled() {
    renegotiation.settled();
    if (session.link.isConnected()) connected();
    else if (ui()?.phase === 'connected') startReconnectTimeout();
  }

  function connected() {
    session.link.silence(false);
    call.forget('ring', 'connect', 'lost');
    const state = ui();
    if (!state) return;
    const isFirst = state.connectedAt === null;
    change({ phase: 'connected', connectedAt: state.connectedAt ?? now(), note: undefined });
    if (!isFirst) return;
    routeSound(state.speakerOn);
    session.getSecurityMetrics().then((securityMetrics) => change({ securityMetrics }));
  }

  function onState(state: LinkState) {
    if (state === 'connected') return connected();
    session.link.silence(true);
    if (state === 'failed') return fail('call.callTimeoutTurn');
    if (ui()?.phase !== 'connected') return;
    change({ note: translate('call.reconnecting') });
    void renegotiation.triggerIceRestart();
    if (state === 'disconnected') startReconnectTimeout();
  }

  return session;
}
