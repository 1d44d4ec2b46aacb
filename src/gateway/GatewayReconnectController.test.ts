import { describe, expect, test } from 'vitest';
import { createGatewayReconnectController } from './GatewayReconnectController';
import { WEBSOCKET_STATE_CONNECTING, WEBSOCKET_STATE_OPEN } from './gatewayPorts';
import { createManualClock } from './testing/manualClock';
import { keepQuiet } from './testing/quiet';

keepQuiet();

function setUp({ random = 0, online = true }: { random?: number; online?: boolean } = {}) {
  const clock = createManualClock();
  const socket = { state: null as number | null, authed: false, buffered: 0 };
  const calls: string[] = [];
  const controller = createGatewayReconnectController(
    {
      getSocketReadyState: () => socket.state,
      getBufferedAmount: () => socket.buffered,
      isOpenAndAuthed: () => socket.state === WEBSOCKET_STATE_OPEN && socket.authed,
      sendHeartbeat() {
        calls.push('heartbeat');
        controller.recordHeartbeat();
      },
      requestOnlinePeers: () => void calls.push('list'),
      onReconnectRequired() {
        calls.push('reconnect');
        controller.stopHeartbeat();
      },
      onRoamingCandidateRequired: () => void calls.push('roam'),
    },
    { ...clock, randomBelow: (max) => Math.floor(random * max), isOnline: () => online },
  );
  const logIn = () => {
    socket.state = WEBSOCKET_STATE_OPEN;
    socket.authed = true;
    controller.recordOpen();
    controller.recordPong();
    controller.startHeartbeat();
  };
  const take = () => calls.splice(0);
  return { clock, socket, controller, logIn, take };
}

describe('reconnecting to the gateway', () => {
  // For each attempt to reconnect: the shortest delay before it, the most that is randomly added to the delay, and
  // whether the client looks for another gateway first.
  const schedule: [attempt: number, delayMs: number, spreadMs: number, roams: boolean][] = [
    [1, 600, 199, false],
    [2, 1_000, 299, false],
    [3, 1_500, 299, true],
    [4, 2_250, 299, true],
    [5, 3_375, 299, true],
    [6, 5_062, 299, true],
    [7, 7_593, 299, true],
    [8, 11_390, 299, true],
    [9, 17_085, 299, true],
    [10, 25_000, 299, true],
    [11, 25_000, 299, true],
  ];
  test.each([0, 0.9999])('the delay before reconnecting grows up to 25 seconds (random value %d)', async (random) => {
    const { clock, controller, take } = setUp({ random });
    for (const [attempt, shortest, spread, roams] of schedule) {
      const start = clock.now();
      let connectedAfter = 0;
      controller.scheduleReconnect(() => {
        connectedAfter = clock.now() - start;
      });
      await clock.advance(30_000);
      expect([attempt, connectedAfter]).toEqual([attempt, shortest + (random && spread)]);
      expect([attempt, take()]).toEqual([attempt, roams ? ['roam'] : []]);
    }
    controller.resetAttempt();
    controller.scheduleReconnect(() => {});
    expect(take()).toEqual([]);
  });

  test('a planned reconnect is skipped if a socket is already connecting or the client was stopped', async () => {
    const { clock, socket, controller } = setUp();
    let connects = 0;
    const connect = () => void connects++;
    controller.scheduleReconnect(connect);
    socket.state = WEBSOCKET_STATE_CONNECTING;
    await clock.advance(1_000);
    socket.state = null;
    controller.scheduleReconnect(connect);
    controller.destroy();
    await clock.advance(5_000);
    expect(connects).toBe(0);
  });

  test('the client does not look for another gateway while the device is offline', () => {
    const { controller, take } = setUp({ online: false });
    for (let i = 0; i < 5; i++) controller.scheduleReconnect(() => {});
    expect(take()).toEqual([]);
  });
});

describe('detecting a dead connection', () => {
  test('the client replaces a connection on which the gateway has been silent for 15 seconds', async () => {
    const { clock, logIn, take } = setUp();
    logIn();
    await clock.advance(14_999);
    expect(take()).toEqual(['heartbeat', 'heartbeat']);
    await clock.advance(1);
    expect(take()).toEqual(['reconnect']);
    await clock.advance(60_000);
    expect(take()).toEqual([]);
  });

  test('a dead connection is detected even if the clock was set back meanwhile', async () => {
    const { clock, logIn, take } = setUp();
    logIn();
    await clock.advance(6_000);
    clock.set(clock.now() - 3_600_000);
    await clock.advance(20_000);
    expect(take().at(-1)).toBe('reconnect');
  });

  test('a connection is kept as long as frames arrive or its send buffer gets smaller', async () => {
    const { clock, socket, controller, logIn, take } = setUp();
    logIn();
    socket.buffered = 1_000_000;
    for (let i = 0; i < 8; i++) {
      await clock.advance(5_000);
      socket.buffered -= 100_000;
    }
    for (let i = 0; i < 8; i++) {
      await clock.advance(5_000);
      controller.recordFrame();
    }
    expect(take()).not.toContain('reconnect');
  });
});

describe('checking the connection when the app wakes up', () => {
  type Case = {
    what: string;
    state?: number | null;
    authed?: boolean;
    silentMs?: number;
    /** For how many milliseconds a heartbeat has had no answer. */
    askedMs?: number;
    check: string[];
    soft: string[];
    hard: string[];
    /** What the client should do 1.5 seconds after the app has woken up, if the gateway has sent nothing since. */
    later?: string[];
  };
  const ask = ['heartbeat', 'list'];
  const cases: Case[] = [
    { what: 'no socket', state: null, check: ['reconnect'], soft: ['reconnect'], hard: ['reconnect'] },
    { what: 'a closing socket', state: 2, check: ['reconnect'], soft: ['reconnect'], hard: ['reconnect'] },
    { what: 'a connecting socket', state: WEBSOCKET_STATE_CONNECTING, check: [], soft: [], hard: [] },
    { what: 'a socket that is logging in', authed: false, silentMs: 10_000, check: [], soft: [], hard: [] },
    { what: 'the last answer came 3 s ago', silentMs: 3_000, check: ['heartbeat'], soft: ask, hard: ask, later: [] },
    {
      what: 'the last answer came 10 s ago',
      silentMs: 10_000,
      check: ['heartbeat'],
      soft: ask,
      hard: ask,
      later: ['reconnect'],
    },
    {
      what: 'a silent minute in a hidden page that sent no heartbeat',
      silentMs: 60_000,
      check: ['heartbeat'],
      soft: ask,
      hard: ask,
      later: ['reconnect'],
    },
    {
      what: 'a heartbeat that was sent a moment ago',
      silentMs: 60_000,
      askedMs: 100,
      check: ['heartbeat'],
      soft: ask,
      hard: ask,
      later: ['reconnect'],
    },
    {
      what: '10 s of silence, with an unanswered heartbeat',
      silentMs: 10_000,
      askedMs: 5_000,
      check: ['heartbeat'],
      soft: ask,
      hard: ['reconnect'],
    },
    {
      what: '16 s of silence, with an unanswered heartbeat',
      silentMs: 16_000,
      askedMs: 5_000,
      check: ['reconnect'],
      soft: ['reconnect'],
      hard: ['reconnect'],
    },
  ];
  test.each(cases)(
    "when the app wakes up, the client keeps, checks or replaces its connection, depending on the connection's state: $what",
    async ({ state = WEBSOCKET_STATE_OPEN, authed = true, silentMs = 0, askedMs = 0, ...expected }) => {
      for (const way of ['check', 'soft', 'hard'] as const) {
        const { clock, socket, controller, take } = setUp();
        Object.assign(socket, { state, authed });
        controller.recordOpen();
        controller.recordPong();
        await clock.advance(silentMs - askedMs);
        if (askedMs) controller.recordHeartbeat();
        await clock.advance(askedMs);
        if (way === 'check') controller.checkAndReconnect();
        else controller.resume({ hard: way === 'hard' });
        expect([way, take()]).toEqual([way, expected[way]]);
        await clock.advance(1_500);
        if (way !== 'check' && expected.later) expect([way, take()]).toEqual([way, expected.later]);
      }
    },
  );

  test('a connection is kept if the gateway answers quickly after the app has woken up', async () => {
    const { clock, controller, logIn, take } = setUp();
    logIn();
    controller.stopHeartbeat();
    await clock.advance(10_000);
    controller.resume();
    await clock.advance(1_400);
    controller.recordPong();
    await clock.advance(5_000);
    expect(take()).toEqual(['heartbeat', 'list']);
  });
});
