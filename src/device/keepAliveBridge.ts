/**
 * The phone's background service. It has its own connection to the gateway, rings for calls, and keeps running when the phone saves
 * battery. If the device has no such service, or the phone refuses a request, the functions here return a default value and never fail.
 */
import { deviceSettings } from './deviceSettings';
import { readLocal, writeLocal } from './localStore';
import { type NativeBridge, nativeBridge } from './nativeBridge';
import type { LocalKey } from './persistedNames';
import { closeCallNotifications } from './serviceWorker';

const KNOWN_KILLS_KEY: LocalKey = 'halvex_phantom_ack_kills_v1';

export type KeepAliveHealthStats = {
  running: boolean;
  /** Whether the background service's own connection to the gateway is open. */
  wsConnected: boolean;
  lastHeartbeatAt: number;
  lastPongAt: number;
  dozeIntervalSec: number;
  /** How many times the phone's system has killed the background service. */
  unexpectedKillCount: number;
  batteryWhitelisted: boolean;
  exactAlarmAllowed: boolean;
  /** The reason why the gateway refused the background service's login. */
  authFailReason?: string;
  brand: string;
  manufacturer: string;
};

export type DaemonCredentials = { gatewayUrl: string; clientPublicKey: string; token?: string };
/** Which button the user has tapped on the notification of a call, and which call that was. */
export type NotificationAction = { hasAction?: boolean; action?: string; callerDid?: string; callId?: string };

export interface KeepAlivePlugin {
  isRunning(): Promise<{ running: boolean }>;
  isIgnoringBatteryOptimizations(): Promise<{ isIgnoring: boolean }>;
  requestBatteryOptimizations(): Promise<void>;
  canScheduleExactAlarms(): Promise<{ canSchedule: boolean }>;
  requestExactAlarmPermission(): Promise<void>;
  getHealthStats(): Promise<KeepAliveHealthStats>;
  openAppSettings(): Promise<void>;
  openNotificationSettings(): Promise<void>;
  openAutoStartSettings(): Promise<void>;
  start(): Promise<void>;
  stop(): Promise<void>;
  syncCredentials(credentials: Required<DaemonCredentials>): Promise<void>;
  clearCredentials(): Promise<void>;
  setAppForeground(state: { isForeground: boolean }): Promise<void>;
  cancelCallNotification(): Promise<void>;
  setCallAudioRouting(routing: { inCall: boolean; speaker: boolean }): Promise<void>;
  saveAndShareFile(file: { fileName: string; mime: string; base64Data: string }): Promise<{ ok: boolean }>;
  getPendingAction(): Promise<NotificationAction>;
  setScreenProtection(state: { enabled: boolean }): Promise<void>;
}
declare module './nativeBridge' {
  interface NativePlugins {
    KeepAlive: KeepAlivePlugin;
  }
}

type Operation = keyof KeepAlivePlugin;
type Args<O extends Operation> = Parameters<KeepAlivePlugin[O]>;
type Answer<O extends Operation> = Awaited<ReturnType<KeepAlivePlugin[O]>>;

export function createKeepAliveBridge(native: NativeBridge) {
  /** Calls an operation of the background service and returns its result. Undefined outside the phone app and after an error. */
  async function ask<O extends Operation>(operation: O, ...args: Args<O>): Promise<Answer<O> | undefined> {
    if (!native.isNative()) return undefined;
    return (native.call('KeepAlive', operation, ...(args as never)) as Promise<Answer<O>>).catch(() => undefined);
  }

  /** Calls an operation of the background service that returns no result. Returns whether the call succeeded, and logs any error. */
  async function command<O extends Operation>(operation: O, ...args: Args<O>): Promise<boolean> {
    if (!native.isNative()) return false;
    try {
      await native.call('KeepAlive', operation, ...(args as never));
      return true;
    } catch (error) {
      console.warn(`[KeepAlive] ${operation} error`, error);
      return false;
    }
  }

  async function switchTo(on: boolean): Promise<boolean> {
    const done = await command(on ? 'start' : 'stop');
    if (done) deviceSettings.keepAlive.set(on);
    return done;
  }

  const syncCredentials = async ({ gatewayUrl, clientPublicKey, token = '' }: DaemonCredentials) =>
    void (await command('syncCredentials', { gatewayUrl, clientPublicKey, token }));

  return {
    /** Whether the phone can run the background service. iPhones allow no such service. */
    isSupported: (): boolean => native.phone() === 'android',
    isRunning: async () => (await ask('isRunning'))?.running ?? false,
    isBatteryWhitelisted: async () => (await ask('isIgnoringBatteryOptimizations'))?.isIgnoring ?? true,
    requestBatteryWhitelist: async () => void (await command('requestBatteryOptimizations')),
    canScheduleExactAlarms: async () => (await ask('canScheduleExactAlarms'))?.canSchedule ?? true,
    requestExactAlarmPermission: async () => void (await command('requestExactAlarmPermission')),
    getHealthStats: async () => (await ask('getHealthStats')) ?? null,
    openAppSettings: async () => void (await command('openAppSettings')),
    openNotificationSettings: async () => void (await command('openNotificationSettings')),
    openAutoStartSettings: async () => void (await command('openAutoStartSettings')),

    start: () => switchTo(true),
    /** Stops the background service because the user switched it off. It stays off until they switch it on again. */
    stop: () => switchTo(false),
    /**
     * Stops the background service at sign-out without changing the user's setting, so that the service starts again for the next account.
     */
    stopForSignOut: () => command('stop'),
    /** Starts the background service, unless the user has switched it off. */
    async resumeIfEnabled(): Promise<void> {
      if (deviceSettings.keepAlive.get()) await switchTo(true);
    },

    /** Gives the background service the credentials with which it logs in at the gateway. */
    syncCredentials,
    async clearCredentials(): Promise<void> {
      if (!native.isNative()) return;
      // If the phone app cannot delete the credentials of the background service, replace them by empty ones.
      await native
        .call('KeepAlive', 'clearCredentials')
        .catch(() => syncCredentials({ gatewayUrl: '', clientPublicKey: '' }));
    },

    setAppForeground: async (isForeground: boolean) => void (await ask('setAppForeground', { isForeground })),
    async cancelCallNotification(): Promise<void> {
      await ask('cancelCallNotification');
      await closeCallNotifications();
    },
    setCallAudioRouting: async (routing: { inCall: boolean; speaker: boolean }) =>
      void (await ask('setCallAudioRouting', routing)),
    saveAndShareFile: async (...file: Args<'saveAndShareFile'>) =>
      (await ask('saveAndShareFile', ...file))?.ok === true,

    async getPendingAction(): Promise<NotificationAction | null> {
      const pending = await ask('getPendingAction');
      return pending?.hasAction ? pending : null;
    },
    /** Calls `callback` when the user taps a call notification. Returns a function to unsubscribe. */
    onNotificationAction: (callback: (action: NotificationAction) => void) =>
      native.listen('KeepAlive', 'notificationAction', callback),

    /** How many times the phone's system has killed the background service since the user was last told about it. */
    getUnacknowledgedKillDelta: (killCount: number): number =>
      Math.max(0, killCount - (Number(readLocal(KNOWN_KILLS_KEY)) || 0)),
    acknowledgeKills: (killCount: number): void => void writeLocal(KNOWN_KILLS_KEY, String(Math.max(0, killCount))),
  };
}

export type KeepAliveBridge = ReturnType<typeof createKeepAliveBridge>;
export const KeepAliveBridge: KeepAliveBridge = createKeepAliveBridge(nativeBridge);
