/*
 * Plugs calls into the app as a feature and loads most of their code on demand. The session
 * services have to exist before the rest is used, because the life hooks, the handler of incoming
 * signals and the call button of a conversation all reach the calls through `services.calls`.
 * Clock, phone and ICE servers are handed in here, so `createCalls` itself does not choose them.
 */
import { KeepAliveBridge } from '../device/keepAliveBridge';
import type { App } from '../foundation/app';
import { sharedClock, sharedNow } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import { canConnectDirectly } from '../gateway/peerConnection';
import { nextMessageId } from '../messaging/messageClock';
import { emptyCallsState } from './callState';
import { showCallOrMeeting } from './showCallOrMeeting';
import type { callTexts } from './texts';

declare module '../foundation/sheets' {
  interface Sheets {
    /** The screen of the current call. */
    call: object;
  }
}
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    call: typeof callTexts;
  }
}

/**
 * Also provides `connectCallsToDevice`, which that module exports again, so services and life
 * hooks share one import.
 */
const fetchServices = () => import('./createCalls');

/** Audio and video calls between two people. */
export const calls = {
  state: () => emptyCallsState,
  texts: () => import('./texts').then(({ callTexts }) => ({ call: callTexts })),
  sessionServices: async () => {
    const [{ createCalls }, { getIceServers }] = await Promise.all([fetchServices(), import('../gateway/iceServers')]);
    return (app: App) => ({
      calls: createCalls({
        ...app,
        phone: KeepAliveBridge,
        getIceServers,
        now: sharedNow,
        clock: sharedClock,
        nextMessageId,
      }),
    });
  },
  life: async () => {
    const [{ connectCallsToDevice }, { shareCall }] = await Promise.all([fetchServices(), import('./shareCall')]);
    return (app) => ({
      start: () => [connectCallsToDevice(app), shareCall(app)],
      // The promise resolves once the hangup signal is sent or its time limit is over, so leaving
      // cannot hang on a dead connection.
      leave: () => app.services.calls.leave(),
    });
  },
  sheets: { call: () => import('./CallScreen').then((module) => module.CallScreen) },
  controls: ({ services }) => ({ call: (signal, arrival) => services.calls.takeSignal(signal, arrival) }),
  thread: ({ store, services }) =>
    canConnectDirectly()
      ? {
          // If a call is already running, the call button of a conversation shows that call instead of starting another.
          startCall(did, mode) {
            if (!showCallOrMeeting(store, 'call')) void services.calls.startOutgoing(did, mode);
          },
        }
      : {},
} satisfies Feature;
