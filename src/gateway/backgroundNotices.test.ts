/*
 * Drives `checkKeepAliveHealth` against an in-memory phone bridge and a clock that moves only when
 * a test advances it. `setUp` keeps the shown toasts, the synced credentials and the acknowledged
 * kill count per call, so tests share no state. Assertions read those arrays after `check` has
 * resolved.
 */
import { describe, expect, test } from 'vitest';
import type { DaemonCredentials, KeepAliveHealthStats } from '../device/keepAliveBridge';
import { createBackgroundNotices } from './backgroundNotices';
import { createManualClock } from './testing/manualClock';

function setUp({
  native = true,
  token = null as string | null,
  ...health
}: Partial<KeepAliveHealthStats> & {
  native?: boolean;
  token?: string | null;
}) {
  const clock = createManualClock();
  const toasts: string[] = [];
  const synced: DaemonCredentials[] = [];
  let acknowledged = 0;
  const notices = createBackgroundNotices({
    now: clock.now,
    // The text names the DID and the gateway it was requested for, so a test can tell that both
    // were passed on. A null token stays null.
    getToken: (did, gateway) => token && `${token} of ${did} at ${gateway}`,
    toast: (text) => void toasts.push(text),
    keepAlive: {
      isSupported: () => native,
      getHealthStats: async () =>
        ({
          unexpectedKillCount: 0,
          batteryWhitelisted: true,
          exactAlarmAllowed: true,
          ...health,
        }) as KeepAliveHealthStats,
      syncCredentials: async (credentials) => void synced.push(credentials),
      // Acknowledging 3 kills makes the next delta for a count of 3 zero, so a repeated check
      // shows nothing.
      getUnacknowledgedKillDelta: (kills) => Math.max(0, kills - acknowledged),
      acknowledgeKills(kills) {
        acknowledged = kills;
      },
    },
  });
  const check = (gatewayWsUrl = 'wss://a.example/ws') => notices.checkKeepAliveHealth({ gatewayWsUrl, myDid: 'me' });
  return { clock, notices, check, toasts, synced };
}

describe('the phone’s background service', () => {
  test.each([
    [{}, '3 次，请前往「我的 → 通知与保活」按机型开启自启动并锁定任务卡片'],
    [{ exactAlarmAllowed: false }, '3 次，请前往「我的 → 通知与保活」允许精确闹钟'],
    [{ exactAlarmAllowed: false, batteryWhitelisted: false }, '3 次，请前往「我的 → 通知与保活」开启电池白名单'],
  ])(
    'if the phone stopped the background service, the user is told once how to avoid this (%j)',
    async (health, text) => {
      // The third row has both settings wrong and expects the battery hint, which takes precedence
      // over the alarm hint. The wait of 8,000 ms lets the second check run, so only the
      // acknowledgement can prevent a second toast.
      const { clock, check, toasts } = setUp({ unexpectedKillCount: 3, ...health });
      await check();
      await clock.advance(8_000);
      await check();
      expect(toasts).toEqual([`后台守护曾被系统终止 ${text}`]);
    },
  );

  test.each([
    ['there is a token that this gateway has issued', 'wss://a.example/ws', 'T', ['T of me at wss://a.example/ws']],
    ['there is no token', 'wss://a.example/ws', null, []],
    ['the connection is not encrypted', 'ws://127.0.0.1/ws', 'T', []],
  ])(
    "after the gateway has refused the login of the phone's background service, the app gives the service a login token if it has one and the connection is encrypted: %s",
    async (_what, url, token, tokens) => {
      const { check, synced } = setUp({ authFailReason: 'expired', token });
      await check(url);
      expect(synced.map((credentials) => credentials.token)).toEqual(tokens);
    },
  );

  test('the background service is checked at most every eight seconds, and only in the phone app', async () => {
    // The second check comes 3,000 ms after the first, within the interval, so it returns before
    // it reads the health data.
    const { clock, check, synced } = setUp({ authFailReason: 'expired', token: 'T' });
    await check();
    await clock.advance(3_000);
    await check();
    expect(synced).toHaveLength(1);
    // A new setup has its own interval, so only the missing phone support can suppress the toast
    // for these 3 kills.
    const web = setUp({ native: false, unexpectedKillCount: 3 });
    await web.check();
    expect(web.toasts).toEqual([]);
  });
});
