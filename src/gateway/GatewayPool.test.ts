import { describe, expect, test } from 'vitest';
import { createGatewayPool, toGatewayHttpBase, toGatewayWsUrl } from './GatewayPool';
import { keepQuiet } from './testing/quiet';

keepQuiet();

const FIRST_GATEWAY_URL = 'wss://home.example/ws';

function setUp({
  home = FIRST_GATEWAY_URL,
  siblings = [],
  custom = null,
  answer,
}: {
  home?: string;
  siblings?: readonly string[];
  custom?: string | null;
  answer?: () => Response;
} = {}) {
  const named: string[][] = [];
  const asked: string[] = [];
  const clock = { now: 1_000 };
  const pool = createGatewayPool(home, {
    now: () => clock.now,
    randomBelow: () => 0,
    customOrigin: () => custom,
    loadSiblings: () => siblings,
    saveSiblings: (origins, first) => void named.push([first, ...origins]),
    async fetch(url) {
      asked.push(url);
      if (!answer) throw new Error('no network');
      return answer();
    },
  });
  const origins = () => pool.getCandidates().map((node) => node.url);
  const fail = (wsUrl: string, times: number) => {
    for (let i = 0; i < times; i++) pool.recordFailure(wsUrl);
  };
  return { pool, clock, named, asked, origins, fail };
}

test.each([
  ['https://a.example:8443', 'wss://a.example:8443/ws', 'http://a.example:8443'],
  ['wss://a.example/ws?x=1#y', 'ws://a.example/ws', 'https://a.example'],
  ['http://127.0.0.1:8080/x', 'ws://127.0.0.1:8080/ws', 'http://127.0.0.1:8080'],
  ['nonsense', 'nonsense', 'nonsense'],
])('the gateway address %s becomes the WebSocket address %s and the http address %s', (text, wsUrl, base) => {
  expect([toGatewayWsUrl(text), toGatewayHttpBase(text)]).toEqual([wsUrl, base]);
});

describe('the list of known gateways', () => {
  test('if the user has chosen a gateway, the client never switches to another one', () => {
    const { pool } = setUp({ siblings: ['https://a.example'], custom: 'https://home.example' });
    expect([pool.hasOthers(), pool.selectRoamingTarget()]).toEqual([false, null]);
  });

  test.each([
    ['b.example', true],
    ['https://home.example/anything', false],
    ['http://public.example', false],
    ['', false],
  ])('only new and encrypted gateway addresses are added to the known gateways (%j: %s)', (text, added) => {
    expect(setUp().pool.addCandidate(text)).toBe(added);
  });

  test('only the gateway with which the client was created can name other gateways, and not one to which it has switched; the named ones are remembered', async () => {
    const { pool, asked, named, origins } = setUp({
      siblings: ['https://a.example'],
      answer: () => Response.json({ peer_gateways: ['https://b.example/', null, 'http://c.example'] }),
    });
    expect(origins()).toEqual(['https://home.example', 'https://a.example']);
    pool.setActiveWsUrl('wss://a.example/ws');
    await pool.discoverSiblings();
    expect(asked).toEqual(['https://home.example/federation/nodes']);
    expect([origins().at(-1), named]).toEqual(['https://b.example', [['https://home.example', 'https://b.example']]]);
  });

  test.each([
    ['the network is down', undefined],
    ['the answer is an error', () => Response.json({ peer_gateways: ['https://a.example'] }, { status: 500 })],
    ['the answer is no JSON', () => new Response('<html>')],
    ['the answer contains no list', () => Response.json({ peer_gateways: 'https://a.example' })],
  ])('no gateway is added if the request for other gateways fails: %s', async (_what, answer) => {
    const { pool, named, origins } = setUp({ answer });
    await pool.discoverSiblings();
    expect([origins(), named]).toEqual([['https://home.example'], []]);
  });
});

describe('switching to another gateway', () => {
  const a = 'wss://a.example/ws';
  const b = 'wss://b.example/ws';
  const siblings = ['https://a.example', 'https://b.example', 'http://127.0.0.1:1'];

  test.each([
    ['the first one of two gateways without failures', 0, 0, a],
    ['the gateway with fewer failures', 2, 1, b],
    ['a gateway with two failures, if the other has three and counts as down', 3, 2, b],
    ['the gateway with five failures, if the other has six', 5, 6, a],
    ['no other gateway, if all others have failed six times', 6, 6, null],
  ])(
    'if the current gateway fails, the client switches to the one with the fewest failures: %s',
    (_what, failsOfA, failsOfB, target) => {
      const { pool, fail } = setUp({ siblings });
      fail(a, failsOfA);
      fail(b, failsOfB);
      expect(pool.selectRoamingTarget()).toBe(target);
      expect(pool.getActiveWsUrl()).toBe(target ?? FIRST_GATEWAY_URL);
    },
  );

  test('the client never switches to a gateway that the first one does not name', async () => {
    const { pool } = setUp({
      siblings: ['https://a.example'],
      answer: () => Response.json({ peer_gateways: ['https://b.example'] }),
    });
    pool.addCandidate('https://tested.example');
    pool.recordSuccess('wss://tested.example/ws', 25);
    await pool.discoverSiblings();
    expect(pool.selectRoamingTarget()).toBe(b);
    expect(pool.selectRoamingTarget()).toBe(FIRST_GATEWAY_URL);
  });

  test('a gateway that was skipped because of many failures can be chosen again once a connection to it has worked', () => {
    const { pool, fail } = setUp({ siblings: ['https://a.example'] });
    fail(a, 9);
    expect(pool.selectRoamingTarget()).toBeNull();
    pool.recordSuccess(a, 25);
    expect(pool.getCandidates()[1]).toMatchObject({ consecutiveFails: 0, isAlive: true, latencyMs: 25 });
    expect(pool.selectRoamingTarget()).toBe(a);
  });

  test('if all gateways keep failing, the client returns to the first one and stays there', () => {
    const { pool, fail } = setUp({ siblings: ['https://a.example'] });
    fail(FIRST_GATEWAY_URL, 6);
    const visited: (string | null)[] = [];
    for (let i = 0; i < 8; i++) {
      visited.push(pool.selectRoamingTarget());
      fail(pool.getActiveWsUrl(), 2);
    }
    expect(visited).toEqual([a, FIRST_GATEWAY_URL, a, FIRST_GATEWAY_URL, a, FIRST_GATEWAY_URL, null, null]);
  });

  test('a failure of a gateway does not count any more when it is ten seconds old', () => {
    const { pool, clock, fail } = setUp({ siblings: ['https://a.example'] });
    fail(a, 6);
    expect(pool.selectRoamingTarget()).toBeNull();
    clock.now += 10_000;
    expect(pool.selectRoamingTarget()).toBe(a);
  });

  test('the client may switch from an unencrypted gateway connection to an encrypted one, but never back', () => {
    const { pool } = setUp({ home: 'ws://127.0.0.1:9/ws', siblings: ['https://a.example'] });
    expect(pool.selectRoamingTarget()).toBe(a);
    expect(pool.selectRoamingTarget()).toBeNull();
  });
});
