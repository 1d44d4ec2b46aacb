/** Calls between two people. There is one at a time, in the leading tab. */
import type { KeepAliveBridge, NotificationAction } from '../device/keepAliveBridge';
import type { Services } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import { normalizeDid, sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import { closeSheet, ensureSheetOpen } from '../foundation/sheets';
import type { TextKey } from '../foundation/texts/catalogs';
import { translate } from '../foundation/translate';
import { canConnectDirectly } from '../gateway/peerConnection';
import type { Arrival } from '../messaging/arrival';
import { displayNameForDid, findContact } from '../messaging/contactList';
import { isConfirmedPeer, isKnownTo } from '../messaging/contacts/isConfirmedPeer';
import { isConnected } from '../messaging/session';
import { callLogText } from '../messaging/wording/callLogText';
import type { CallSignal } from '../protocol/controls/callSignal';
import type { CallMode } from '../protocol/controls/localNotices';
import { isTyping } from '../ui/isTyping';
import { type About, type Call, createCall, isStaleCallInvite, newCallId } from './call';
import { type CallStage, callLogReasonFor, describeCallError, type FinishReason } from './callEnds';
import { createCallTombstones, createPendingCallAccept, isAcceptCallIntent } from './callMemory';
import { type CallMessagesDeps, createCallMessages } from './callMessages';
import { createCallNotifications, type NotificationServices } from './callNotifications';
import type { CallUiState } from './callState';
import { createCallSwitches } from './callSwitches';
import { connectCall } from './connectCall';
import { canCapture } from './link/capture';
import { cleanCallElements, pauseOtherSound } from './mediaElements';
import { prepareHangup } from './prepareHangup';
import { leadToOtherTab, takeLead } from './shareCall';

export { connectCallsToDevice } from './connectCallsToDevice';

export const CALL_RING_TIMEOUT_MS = 45_000;
const CONNECT_TIMEOUT_AFTER_CALL_ACCEPTED_MS = 25_000;
const REPEAT_HANGUP_SIGNAL_AFTER_MS = 60;
const MAX_ICE_CANDIDATES_KEPT_BEFORE_ANSWERING = 200;
/** Signing out waits at most this long until the other person is told that the call has ended. */
const MAX_SIGN_OUT_DELAY_FOR_HANGUP_SIGNAL_MS = 1_000;

export type CallsDeps = CallMessagesDeps & {
  services: Pick<Services, 'sendControl' | 'toast' | 'session'> & NotificationServices;
  phone: Pick<KeepAliveBridge, 'cancelCallNotification' | 'setCallAudioRouting'>;
  getIceServers(base: string): Promise<readonly RTCIceServer[]>;
  now(): number;
  clock: Pick<SharedClock, 'isKnown' | 'whenKnown'>;
};

export type Calls = ReturnType<typeof createCalls>;

declare module '../foundation/app' {
  interface Services {
    calls: Calls;
  }
}

export function createCalls({ store, services, phone, getIceServers, now, clock, nextMessageId }: CallsDeps) {
  const tombstones = createCallTombstones(now);
  const accepts = createPendingCallAccept(now);
  const notices = createCallNotifications(services, phone);
  const { log, say, showLastCallMessage } = createCallMessages({ store, services, nextMessageId });
  /** The call whose invitation was sent or received. */
  let current: Call | null = null;
  /** A call that the user has started, until its invitation is sent. */
  let attempt: Call | null = null;

  const ui = () => store.get().callUi;
  const isShown = (call: Call | null): call is Call => call !== null && ui()?.callId === call.id;
  const change = (call: Call, changes: Partial<CallUiState>) => {
    if (isShown(call)) store.set('callUi', (old) => old && { ...old, ...changes });
  };

  function show({ id, peerDid, mode, role }: About, more: Pick<CallUiState, 'phase'> & Partial<CallUiState>) {
    store.together(() => {
      store.set('callUi', {
        ...{ callId: id, peerDid, mode, role, peerName: displayNameForDid(store.get().contacts, peerDid) },
        ...{ muted: false, camOff: false, speakerOn: mode === 'video' },
        ...{ localStream: null, remoteStream: null, connectedAt: null },
        ...more,
      });
      // If the user is typing, the call rings in the small window and the text field keeps the focus.
      store.set('callMinimized', more.phase === 'incoming' && isTyping() && !store.get().appLocked);
      ensureSheetOpen(store, 'call', {});
    });
    pauseOtherSound();
  }

  function clear() {
    store.together(() => {
      store.set('callUi', null);
      store.set('callMinimized', false);
      const sheet = store.get().openSheets.find(({ name }) => name === 'call');
      if (sheet) closeSheet(store, sheet);
    });
  }

  /** Ends a call and closes its microphone, camera and connection, without a signal or a message in the conversation. */
  function release(call: Call) {
    call.end();
    if (attempt === call) {
      attempt = null;
      clear();
    }
    if (current !== call) return;
    current = null;
    notices.stop();
    cleanCallElements();
    void phone.setCallAudioRouting({ inCall: false, speaker: false });
    clear();
  }

  function finish(call: Call, reason: FinishReason, { remote = false, err }: { remote?: boolean; err?: string } = {}) {
    const last = ui();
    if (call !== current || !last) return;
    tombstones.markCallEnded(call.id);
    release(call);
    log(call.peerDid, { ...callLogReasonFor(reason, remote, last, now()), mode: call.mode, err });
  }

  function fail(call: Call, key?: TextKey) {
    if (call !== current) return;
    void call.send({ action: 'hangup' });
    finish(call, 'failed', { err: key && translate(key) });
  }

  /** Ends the call on this device after the other person has left it. */
  const endByOtherSide = (call: Call) => finish(call, ui()?.connectedAt ? 'ended' : 'missed', { remote: true });

  const prepareHangupSignal = async (call: Call) => {
    call.sendPreparedHangup = await prepareHangup(services, call, now).catch(() => undefined);
  };

  /** Reports that starting or answering a call failed, unless the call had ended before. */
  function reportFailure(call: Call, error: unknown, reason: 'start_fail' | 'accept_fail', stage: CallStage) {
    if (call.signal.aborted) return;
    console.warn(`[Call] ${reason} (${stage})`, error);
    release(call);
    const err = describeCallError(error, reason === 'start_fail' ? 'call.startFail' : 'call.acceptFail', stage);
    services.toast(callLogText({ reason, err }));
    log(call.peerDid, { reason, mode: call.mode, err });
  }

  const connect = (call: Call) =>
    connectCall(call, {
      servers: () => getIceServers(store.get().httpBase),
      ui: () => (isShown(call) ? ui() : null),
      change: (changes) => change(call, changes),
      fail: (key) => fail(call, key),
      onOtherSideLeft: () => endByOtherSide(call),
      routeSound: (speaker) => void phone.setCallAudioRouting({ inCall: true, speaker }),
      now,
    });

  const startConnectTimeout = (call: Call) => {
    call.forget('ring');
    call.after(CONNECT_TIMEOUT_AFTER_CALL_ACCEPTED_MS, 'connect', () => {
      if (ui()?.phase === 'connecting') fail(call, 'call.callTimeoutTurn');
    });
  };

  async function startOutgoing(did: Did, mode: CallMode): Promise<void> {
    const { myIdentity, isCallElsewhere } = store.get();
    const peerDid = normalizeDid(did);
    if (!myIdentity || attempt || ui()) return;
    if (isCallElsewhere) return leadToOtherTab(services);
    if (!isKnownTo(store.get(), peerDid))
      return services.toast(translate('call.notYet', { name: displayNameForDid(store.get().contacts, peerDid) }));
    if (!canCapture()) return log(peerDid, { reason: 'unsupported', mode });
    const call = createCall({ id: newCallId(), peerDid, mode, role: 'caller' }, services.sendControl);
    attempt = call;
    show(call, { phase: 'outgoing' });
    // The signal that ends the call is encrypted before the invitation is sent, because a closing page has no time to encrypt it.
    void prepareHangupSignal(call);
    let stage: CallStage = 'ice';
    let invited: Promise<boolean> | undefined;
    try {
      await takeLead({ store, services });
      const session = await connect(call);
      if (call.signal.aborted) return;
      stage = 'media';
      const localStream = await session.startLocal(mode);
      if (call.signal.aborted) return;
      stage = 'sdp';
      await session.link.offer((sdp) => {
        if (call.signal.aborted) return;
        [attempt, current] = [null, call];
        change(call, { localStream, note: translate('call.noteNeedOpen') });
        invited = call.send({ action: 'invite', mode, sdp, ts: now() });
      });
      call.signal.throwIfAborted();
    } catch (error) {
      return reportFailure(call, error, 'start_fail', stage);
    }
    call.after(CALL_RING_TIMEOUT_MS, 'ring', () => {
      void call.send({ action: 'cancel' });
      finish(call, 'missed');
    });
    if ((await invited) !== false) return;
    // The invitation to the call was not sent. If the app is connected, the gateway has refused it.
    const isOnline = isConnected(store.get(), services.session);
    finish(call, 'failed', { err: translate(isOnline ? 'call.startFail' : 'gatewayErr.offline') });
  }

  async function acceptIncoming(): Promise<void> {
    const call = current;
    if (!call?.offer || call.isAnswering || ui()?.phase !== 'incoming') return;
    const { offer, mode } = call;
    call.isAnswering = true;
    notices.stop();
    call.forget('ring');
    if (!canCapture()) {
      void call.send({ action: 'reject' });
      return finish(call, 'failed');
    }
    store.together(() => {
      change(call, { phase: 'connecting', note: undefined });
      store.set('callMinimized', false);
    });
    let stage: CallStage = 'ice';
    try {
      const session = await connect(call);
      stage = 'media';
      const localStream = await session.startLocal(mode);
      change(call, { localStream });
      stage = 'sdp';
      await session.link.takeOffer(offer, (sdp) => void call.send({ action: 'answer', sdp }));
      startConnectTimeout(call);
    } catch (error) {
      if (!call.signal.aborted) void call.send({ action: 'reject' });
      reportFailure(call, error, 'accept_fail', stage);
    }
  }

  function handleInvite(peerDid: Did, { callId: id, mode, sdp, ts }: CallSignal) {
    const known = { callId: id, peerDid };
    if (current?.id === id) return;
    if (!isConfirmedPeer(store.get(), peerDid) || !canConnectDirectly()) {
      // A call from a stranger does not ring. It is not answered by a signal either, because that would show that the user is online. If
      // this browser does not support calls, no call rings.
      if (findContact(store.get().contacts, peerDid)) log(peerDid, { reason: 'missed_remote', mode: mode ?? 'audio' });
      return;
    }
    if (tombstones.isCallEnded(id) || isStaleCallInvite({ action: 'invite', ts }, now())) {
      accepts.checkAndConsumePendingAccept(known);
      if (!current) notices.stop();
      return log(peerDid, { reason: 'stale', mode: mode ?? 'audio' });
    }
    if (!sdp || !mode) return;
    const call = createCall({ id, peerDid, mode, role: 'callee' }, services.sendControl);
    if (current) {
      const isCrossing = ui()?.phase === 'outgoing';
      if (!sameDid(current.peerDid, peerDid) || (isCrossing && current.id > id))
        return void call.send({ action: 'busy' });
      // If a person calls again, their former call is over, even if their page closed without sending a signal.
      if (!isCrossing) endByOtherSide(current);
    }
    store.together(() => {
      // The incoming call replaces the current call, and also a call that the user has started, but whose invitation was not sent yet.
      for (const other of [attempt, current]) if (other) release(other);
      current = call;
      call.offer = sdp;
      show(call, { phase: 'incoming', note: translate('call.noteForeground') });
    });
    const isAnswered = accepts.checkAndConsumePendingAccept(known);
    notices.ring(call, isAnswered);
    call.after(CALL_RING_TIMEOUT_MS, 'ring', () => {
      void call.send({ action: 'hangup' });
      finish(call, 'missed', { remote: true });
    });
    if (isAnswered) void acceptIncoming();
    void prepareHangupSignal(call);
  }

  function handleAnswer(call: Call, sdp: string) {
    // Accept only the first answer to a call, so that a second answer cannot break the running connection.
    if (ui()?.phase !== 'outgoing' || call.role !== 'caller') return;
    change(call, { phase: 'connecting', note: undefined });
    startConnectTimeout(call);
    call.session?.link.takeAnswer(sdp).catch(() => fail(call));
  }

  async function renegotiate(call: Call, { sdp, renegotiateType }: CallSignal) {
    const { session, renegotiation } = call;
    if (!session || !sdp || !renegotiateType) return;
    const isTaken =
      renegotiateType === 'answer'
        ? session.link.takeAnswer(sdp)
        : session.link.takeOffer(
            sdp,
            (answer) => void call.send({ action: 'renegotiate', sdp: answer, renegotiateType: 'answer' }),
          );
    if (await isTaken.catch(() => false)) renegotiation?.settled();
  }

  function handleSignal(signal: CallSignal, senderDid: Did) {
    if (!store.get().isCryptoLeader) return;
    const { action, callId, sdp, candidate } = signal;
    if (action === 'invite') return handleInvite(senderDid, signal);
    const call = current;
    if (!call || call.id !== callId || !sameDid(call.peerDid, senderDid)) return;
    if (action === 'answer') {
      if (sdp) handleAnswer(call, sdp);
    } else if (action === 'renegotiate') void renegotiate(call, signal);
    else if (action === 'ice') {
      if (!candidate) return;
      if (call.session) void call.session.link.addCandidate(candidate);
      else if (call.earlyCandidates.length < MAX_ICE_CANDIDATES_KEPT_BEFORE_ANSWERING)
        call.earlyCandidates.push(candidate);
    } else if (action === 'hangup') endByOtherSide(call);
    else finish(call, action, { remote: true });
  }

  function hangup() {
    const call = current;
    // The invitation was not sent yet, so the other person need not be told that the call is cancelled.
    if (!call && attempt) return release(attempt);
    if (!call) return;
    const action = ui()?.phase === 'outgoing' ? 'cancel' : 'hangup';
    void call.send({ action });
    setTimeout(() => void call.send({ action }), REPEAT_HANGUP_SIGNAL_AFTER_MS);
    finish(call, action);
  }

  return {
    showLastCallMessage,

    /** Returns without waiting for the signal's effect, so that the next signal, such as a hangup, is not delayed. */
    takeSignal(signal: CallSignal, { senderDid, fromMe }: Pick<Arrival, 'senderDid' | 'fromMe'>): void {
      if (fromMe) return;
      // Signals wait until the app knows the time of the gateway's clock. Otherwise, an old invitation to a call would ring if it arrives
      // after a login.
      if (clock.isKnown()) handleSignal(signal, senderDid);
      else void clock.whenKnown().then(() => handleSignal(signal, senderDid));
    },
    startOutgoing,
    acceptIncoming,
    hangup,

    /** Declines the ringing call. With a DID, only if that person is calling. */
    rejectIncoming(peerDid?: Did): void {
      if (!current || ui()?.phase !== 'incoming' || (peerDid && !sameDid(current.peerDid, peerDid))) return;
      void current.send({ action: 'reject' });
      finish(current, 'reject');
    },

    ...createCallSwitches({
      store,
      session: () => (current ?? attempt)?.session,
      change(changes) {
        const call = current ?? attempt;
        if (call) change(call, changes);
      },
      routeSound: (speaker) => void phone.setCallAudioRouting({ inCall: true, speaker }),
      refuse(text) {
        services.toast(text);
      },
      fail(text) {
        if (current) say(current.peerDid, text);
        services.toast(text);
      },
    }),

    /** Reconnects the call when the device is online again, perhaps in another network. */
    triggerNetworkHandover(): void {
      if (ui()?.phase === 'connected') void current?.renegotiation?.triggerIceRestart();
    },

    /**
     * Handles an action from the phone's notification. Returns true if the action answers a call, or if the phone only repeats an earlier
     * action.
     */
    takeNotificationAction(action: NotificationAction, isPending = false): boolean {
      const isNew = accepts.isNew(action);
      if (!isAcceptCallIntent(action)) return isPending && !isNew;
      if (!isNew) return true;
      if (current && accepts.isAboutCall(action, { callId: current.id, peerDid: current.peerDid }))
        void acceptIncoming();
      else accepts.bufferPendingAccept(action);
      return true;
    },

    /**
     * Ends the current call. With `peerDid`, only ends a call with that person. Resolves when the other person has been told, or after a
     * timeout.
     */
    async leave(peerDid?: Did): Promise<void> {
      const isMeant = (call: Call | null): call is Call =>
        call !== null && (!peerDid || sameDid(call.peerDid, peerDid));
      if (isMeant(attempt)) release(attempt);
      if (!isMeant(current)) return;
      const call = current;
      const isRinging = ui()?.phase === 'incoming';
      call.sendPreparedHangup?.();
      // The signal that ends the call is sent a second time, after all others. Otherwise an invitation that is still being sent would
      // arrive later and ring.
      const told = call.send({ action: 'hangup' });
      if (isRinging) finish(call, 'missed', { remote: true });
      else finish(call, 'hangup');
      await Promise.race([told, new Promise((late) => setTimeout(late, MAX_SIGN_OUT_DELAY_FOR_HANGUP_SIGNAL_MS))]);
    },
  };
}
