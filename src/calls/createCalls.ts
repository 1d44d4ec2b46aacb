/** Calls between two people: one at a time, in the tab that holds the connection. */
import type { KeepAliveBridge, NotificationAction } from '../device/keepAliveBridge';
import type { Services } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import { normalizeDid, sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import { closeSheet, keepOpen } from '../foundation/sheets';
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
import { createCallNotices, type NoticeServices } from './callNotices';
import { type CallRowsDeps, createCallRows } from './callRows';
import type { CallUiState } from './callState';
import { createCallSwitches } from './callSwitches';
import { connectCall } from './connectCall';
import { prepareFarewell } from './farewell';
import { canCapture } from './link/capture';
import { cleanCallElements, pauseOtherSound } from './mediaElements';
import { leadToOtherTab, takeLead } from './shareCall';

export { carryCalls } from './carryCalls';

export const CALL_RING_TIMEOUT_MS = 45_000;
const CONNECT_LIMIT_MS = 25_000;
const REPEAT_AFTER_MS = 60;
const MOST_EARLY = 200;
/** Nobody waits longer for somebody who leaves. */
const TOLD_LIMIT_MS = 1_000;

export type CallsDeps = CallRowsDeps & {
  services: Pick<Services, 'sendControl' | 'toast' | 'session'> & NoticeServices;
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
  const notices = createCallNotices(services, phone);
  const { log, say, showLastRow } = createCallRows({ store, services, nextMessageId });
  /** The one on the screen. */
  let current: Call | null = null;
  /** One that the user has asked for, before its invitation leaves. */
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
      // A field goes on taking what is typed.
      store.set('callMinimized', more.phase === 'incoming' && isTyping() && !store.get().appLocked);
      keepOpen(store, 'call', {});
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

  /** Releases everything. No row, no signal. */
  function drop(call: Call) {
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
    drop(call);
    log(call.peerDid, { ...callLogReasonFor(reason, remote, last, now()), mode: call.mode, err });
  }

  function fail(call: Call, key?: TextKey) {
    if (call !== current) return;
    void call.send({ action: 'hangup' });
    finish(call, 'failed', { err: key && translate(key) });
  }

  /** The other side has. */
  const left = (call: Call) => finish(call, ui()?.connectedAt ? 'ended' : 'missed', { remote: true });

  const keepFarewell = async (call: Call) => {
    call.farewell = await prepareFarewell(services, call, now).catch(() => undefined);
  };

  /** Placing or answering it went wrong. What was overtaken by the call's end is no failure. */
  function report(call: Call, error: unknown, reason: 'start_fail' | 'accept_fail', stage: CallStage) {
    if (call.signal.aborted) return;
    console.warn(`[Call] ${reason} (${stage})`, error);
    drop(call);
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
      left: () => left(call),
      routeSound: (speaker) => void phone.setCallAudioRouting({ inCall: true, speaker }),
      now,
    });

  const limitConnecting = (call: Call) => {
    call.forget('ring');
    call.after(CONNECT_LIMIT_MS, 'connect', () => {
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
    // Encrypted ahead of the invitation: whoever hears that one ring may be left in the next moment.
    void keepFarewell(call);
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
      return report(call, error, 'start_fail', stage);
    }
    call.after(CALL_RING_TIMEOUT_MS, 'ring', () => {
      void call.send({ action: 'cancel' });
      finish(call, 'missed');
    });
    if ((await invited) !== false) return;
    // With a connection, it was the gateway that did not take it.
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
      limitConnecting(call);
    } catch (error) {
      if (!call.signal.aborted) void call.send({ action: 'reject' });
      report(call, error, 'accept_fail', stage);
    }
  }

  function takeInvite(peerDid: Did, { callId: id, mode, sdp, ts }: CallSignal) {
    const known = { callId: id, peerDid };
    if (current?.id === id) return;
    if (!isConfirmedPeer(store.get(), peerDid) || !canConnectDirectly()) {
      // Nobody unknown rings, or learns whether the user is there. Nor does anybody ring where nobody can answer.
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
      // Whoever calls anew has no other call any more, though their page could not say so.
      if (!isCrossing) left(current);
    }
    store.together(() => {
      // It also counts more than one of which nobody has heard yet.
      for (const other of [attempt, current]) if (other) drop(other);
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
    void keepFarewell(call);
  }

  function takeAnswer(call: Call, sdp: string) {
    // Another answer would end a call that is well.
    if (ui()?.phase !== 'outgoing' || call.role !== 'caller') return;
    change(call, { phase: 'connecting', note: undefined });
    limitConnecting(call);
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

  function act(signal: CallSignal, senderDid: Did) {
    if (!store.get().isCryptoLeader) return;
    const { action, callId, sdp, candidate } = signal;
    if (action === 'invite') return takeInvite(senderDid, signal);
    const call = current;
    if (!call || call.id !== callId || !sameDid(call.peerDid, senderDid)) return;
    if (action === 'answer') {
      if (sdp) takeAnswer(call, sdp);
    } else if (action === 'renegotiate') void renegotiate(call, signal);
    else if (action === 'ice') {
      if (!candidate) return;
      if (call.session) void call.session.link.addCandidate(candidate);
      else if (call.early.length < MOST_EARLY) call.early.push(candidate);
    } else if (action === 'hangup') left(call);
    else finish(call, action, { remote: true });
  }

  function hangup() {
    const call = current;
    // Nobody has heard of it yet.
    if (!call && attempt) return drop(attempt);
    if (!call) return;
    const action = ui()?.phase === 'outgoing' ? 'cancel' : 'hangup';
    void call.send({ action });
    setTimeout(() => void call.send({ action }), REPEAT_AFTER_MS);
    finish(call, action);
  }

  return {
    showLastRow,

    /** Returns at once: what comes next may be the word that it is over. */
    takeSignal(signal: CallSignal, { senderDid, fromMe }: Pick<Arrival, 'senderDid' | 'fromMe'>): void {
      if (fromMe) return;
      // After a login old invitations may come before the time by which they are old.
      if (clock.isKnown()) act(signal, senderDid);
      else void clock.whenKnown().then(() => act(signal, senderDid));
    },
    startOutgoing,
    acceptIncoming,
    hangup,

    /** The one that rings; with a DID only if it is theirs. */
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

    /** The device is online again, perhaps in another network. */
    triggerNetworkHandover(): void {
      if (ui()?.phase === 'connected') void current?.renegotiation?.triggerIceRestart();
    },

    /** From the phone's notification; a pending one may be old. False when it is new and no answer to a call. */
    takeNotificationAction(action: NotificationAction, isPending = false): boolean {
      const isNew = accepts.isNew(action);
      if (!isAcceptCallIntent(action)) return isPending && !isNew;
      if (!isNew) return true;
      if (current && accepts.means(action, { callId: current.id, peerDid: current.peerDid })) void acceptIncoming();
      else accepts.bufferPendingAccept(action);
      return true;
    },

    /** Ends all calls, or those with one person: the user leaves. Resolves once the other side has been told, if it can be. */
    async leave(peerDid?: Did): Promise<void> {
      const isMeant = (call: Call | null): call is Call =>
        call !== null && (!peerDid || sameDid(call.peerDid, peerDid));
      if (isMeant(attempt)) drop(attempt);
      if (!isMeant(current)) return;
      const call = current;
      const isRinging = ui()?.phase === 'incoming';
      call.farewell?.();
      // Once more, behind an invitation that is still on its way: it would ring after the farewell.
      const told = call.send({ action: 'hangup' });
      if (isRinging) finish(call, 'missed', { remote: true });
      else finish(call, 'hangup');
      await Promise.race([told, new Promise((late) => setTimeout(late, TOLD_LIMIT_MS))]);
    },
  };
}
