import { useCallback, useEffect, useRef, useState } from 'react';
import { KeepAliveBridge, type KeepAliveHealthStats } from '../../device/keepAliveBridge';

const BACKGROUND_SERVICE_STATE_REFRESH_INTERVAL_MS = 5_000;
/** After the user has turned the background service on or off, the phone may still report the former state for this long. */
const IGNORE_BACKGROUND_SERVICE_STATE_AFTER_TOGGLE_MS = 3_000;

/**
 * The state of the phone's background service. `health` has its connection and heartbeats, or is null if the phone's app shell does not
 * report them.
 */
export type KeepAliveState = {
  isRunning: boolean;
  isBatteryReady: boolean;
  isAlarmReady: boolean;
  health: KeepAliveHealthStats | null;
};

async function ask(hasFigures: boolean): Promise<KeepAliveState | null> {
  const health = await KeepAliveBridge.getHealthStats();
  if (health) {
    const { running, batteryWhitelisted, exactAlarmAllowed } = health;
    return { isRunning: running, isBatteryReady: batteryWhitelisted, isAlarmReady: exactAlarmAllowed, health };
  }
  if (hasFigures) return null;
  const [isRunning, isBatteryReady] = await Promise.all([
    KeepAliveBridge.isRunning(),
    KeepAliveBridge.isBatteryWhitelisted(),
  ]);
  return { isRunning, isBatteryReady, isAlarmReady: true, health: null };
}

/**
 * Reads the state of the background service for the whole panel, so that all its parts show the same answer. Null until the first answer.
 */
export function useKeepAlive() {
  const [state, setState] = useState<KeepAliveState | null>(null);
  const hasFigures = useRef(false);
  /** The number of the latest request to the phone, and of the latest answer. A late answer to an earlier request is ignored. */
  const asked = useRef(0);
  const answered = useRef(0);
  const isSwitching = useRef(false);
  /**
   * `isRunning`: whether the background service was on after the user had last tried to turn it on or off. Until the time `until`, this
   * counts instead of the phone's answers.
   */
  const switched = useRef({ isRunning: false, until: 0 });

  const refresh = useCallback(async () => {
    const number = ++asked.current;
    const { isRunning, until } = switched.current;
    const isSettling = performance.now() < until;
    const answer = await ask(hasFigures.current);
    if (!answer || number < answered.current) return;
    answered.current = number;
    hasFigures.current ||= answer.health !== null;
    setState(isSettling ? { ...answer, isRunning } : answer);
  }, []);

  useEffect(() => {
    const look = () => void refresh();
    look();
    const timer = setInterval(look, BACKGROUND_SERVICE_STATE_REFRESH_INTERVAL_MS);
    addEventListener('focus', look);
    document.addEventListener('visibilitychange', look);
    return () => {
      clearInterval(timer);
      removeEventListener('focus', look);
      document.removeEventListener('visibilitychange', look);
    };
  }, [refresh]);

  /**
   * Turns the background service on or off. Resolves to false if the phone refuses, and to null if the service is already being turned on
   * or off.
   */
  const switchTo = useCallback(
    async (isRunning: boolean): Promise<boolean | null> => {
      if (isSwitching.current) return null;
      isSwitching.current = true;
      const isDone = await (isRunning ? KeepAliveBridge.start() : KeepAliveBridge.stop());
      isSwitching.current = false;
      const now = isDone ? isRunning : !isRunning;
      switched.current = { isRunning: now, until: performance.now() + IGNORE_BACKGROUND_SERVICE_STATE_AFTER_TOGGLE_MS };
      // Ignore the phone's answers to requests that were sent before the user turned the background service on or off.
      answered.current = asked.current + 1;
      setState((old) => old && { ...old, isRunning: now });
      void refresh();
      return isDone;
    },
    [refresh],
  );

  return { state, refresh, switchTo };
}
