import { useCallback, useEffect, useRef, useState } from 'react';
import { KeepAliveBridge, type KeepAliveHealthStats } from '../../device/keepAliveBridge';

const REFRESH_MS = 5_000;
/** The service takes a moment to show what the switch has made it do. */
const SETTLE_MS = 3_000;

/** What the phone says of its service. `health` is null where the shell has no figures. */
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

/** The one who asks the phone: switch, figures and wizard show the same answer. Null until the first one. */
export function useKeepAlive() {
  const [state, setState] = useState<KeepAliveState | null>(null);
  const hasFigures = useRef(false);
  /** Questions by their number: an answer counts unless that to a later one is there already. */
  const asked = useRef(0);
  const answered = useRef(0);
  const isSwitching = useRef(false);
  /** What came of the last switch, and how long that holds. */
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
    const timer = setInterval(look, REFRESH_MS);
    addEventListener('focus', look);
    document.addEventListener('visibilitychange', look);
    return () => {
      clearInterval(timer);
      removeEventListener('focus', look);
      document.removeEventListener('visibilitychange', look);
    };
  }, [refresh]);

  /** Answers whether the phone did it, and null for a tap while it still works on the last one. */
  const switchTo = useCallback(
    async (isRunning: boolean): Promise<boolean | null> => {
      if (isSwitching.current) return null;
      isSwitching.current = true;
      const isDone = await (isRunning ? KeepAliveBridge.start() : KeepAliveBridge.stop());
      isSwitching.current = false;
      const now = isDone ? isRunning : !isRunning;
      switched.current = { isRunning: now, until: performance.now() + SETTLE_MS };
      // Whatever was asked before is old.
      answered.current = asked.current + 1;
      setState((old) => old && { ...old, isRunning: now });
      void refresh();
      return isDone;
    },
    [refresh],
  );

  return { state, refresh, switchTo };
}
