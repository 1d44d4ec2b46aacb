import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { keepQuiet } from '../../gateway/testing/quiet';
import { BEA, CAL, ME } from '../testing/fixtures';
import { createQuorIdService } from './quorIdService';

keepQuiet();
beforeEach(() => {
  stubPage();
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

type Answer = object | number | string | Error;

/**
 * Creates the service that looks up handles, with a simulated gateway. `answers` says for each path whether the gateway answers with a
 * body, a status or an error. For all other paths, the status is 404.
 */
function open(answers: Record<string, Answer> = {}) {
  const asked: string[] = [];
  const service = createQuorIdService({
    async fetch(url) {
      const path = decodeURIComponent(new URL(url).pathname);
      asked.push(path);
      const answer = answers[path] ?? 404;
      if (answer instanceof Error) throw answer;
      if (typeof answer === 'string') return new Response(answer);
      return typeof answer === 'number' ? new Response('{}', { status: answer }) : Response.json(answer);
    },
  });
  return { service, asked, answers };
}

const entry = (did: string, quor_id = 'bea') => ({ found: true, did, quor_id, nickname: 'Bea', avatar: '🐝' });
const offline = new TypeError('Failed to fetch');
/** Answers that do not say who has a handle: those of a busy gateway, and those of another server, such as the login page of a hotel. */
const noAnswers: readonly Answer[] = [offline, 429, 500, {}, '<html>Welcome to our hotel</html>'];

test('handles are compared without spaces, leading "@" and upper case', () => {
  const { service } = open();
  expect(service.normalize(' @@Bea_1 ')).toBe('bea_1');
  expect(['ab', 'a'.repeat(21), 'a-b', 'abc'].map((handle) => service.validate(handle))).toEqual([
    { ok: false, reason: 'too_short' },
    { ok: false, reason: 'too_long' },
    { ok: false, reason: 'invalid_chars' },
    { ok: true },
  ]);
  expect([BEA, '::'].map(service.deriveDefaultQuorId)).toEqual(['u_bbbbbbbb', 'u_user']);
});

test('a handle that moves to another person is removed from its former owner', () => {
  const { service } = open();
  service.registerQuorId('bea', BEA, 'Bea', '🐝');
  service.registerQuorId('old', CAL);
  service.registerQuorId('cal', CAL);
  service.registerQuorId('bea', ME);
  service.registerQuorId('old', ME);
  expect([BEA, CAL, ME].map(service.lookupQuorIdByDid)).toEqual([null, 'cal', 'old']);
  expect(service.lookupProfile('bea')).toEqual({ quorId: 'bea', did: ME, nickname: 'bea', avatarEmoji: '⚡' });
});

test('handles such as "constructor", which every JavaScript object has as a property, work like all others', () => {
  const { service } = open();
  expect(['constructor', '__proto__'].map(service.lookupDidByQuorId)).toEqual([null, null]);
  for (const handle of ['constructor', '__proto__']) service.registerQuorId(handle, BEA);
  expect(['constructor', '__proto__'].map(service.lookupDidByQuorId)).toEqual([BEA, BEA]);
});

test.each<[string, Record<string, Answer>, object]>([
  ['free', {}, { available: true, reason: 'available' }],
  [
    'free, as the gateway says by found: false',
    { '/quorid/bea': { found: false } },
    { available: true, reason: 'available' },
  ],
  ['taken', { '/quorid/bea': entry(BEA) }, { available: false, reason: 'taken' }],
  ['the user’s own', { '/quorid/bea': entry(ME) }, { available: true, reason: 'self' }],
  ...noAnswers.map((answer) => {
    const unanswered: [string, Record<string, Answer>, object] = [
      `unknown, because the gateway answers: ${answer}`,
      { '/quorid/bea': answer },
      { available: true, reason: 'unanswered' },
    ];
    return unanswered;
  }),
])('the user learns whether a handle is available (this one is %s)', async (_what, answers, expected) => {
  const { service } = open(answers);
  expect(await service.checkAvailability(' @Bea', ME)).toEqual({ ...expected, normalizedId: 'bea' });
});

describe('how people are found by their handle or DID', () => {
  const digits = 'b'.repeat(32);
  const cases: [what: string, query: string, answers: Record<string, Answer>, expected: object][] = [
    ['finds the user by their own handle', '@Me', {}, { reason: 'self', did: ME, isSelf: true }],
    [
      'finds a person by their handle',
      'Bea',
      { '/quorid/search/bea': entry(BEA) },
      { reason: 'found', did: BEA, nickname: 'Bea' },
    ],
    [
      'tries the exact handle if the search finds nothing',
      'bea',
      { '/quorid/bea': entry(BEA) },
      { reason: 'found', quorId: 'bea' },
    ],
    [
      'finds a person by the digits of their DID',
      digits.toUpperCase(),
      { [`/quorid/by-did/${BEA}`]: entry('', 'bea') },
      { did: BEA, quorId: 'bea' },
    ],
    [
      'finds a person without a handle who has published keys',
      BEA,
      { [`/prekeys/${BEA}`]: { identity_key: '00' } },
      { did: BEA, quorId: 'u_bbbbbbbb', nickname: 'bbbbbbbb', avatarEmoji: '👤' },
    ],
    [
      'ignores a handle that belongs to a group',
      'bea',
      { '/quorid/search/bea': entry('did:quor:group:1') },
      { found: false },
    ],
    [
      'reports that there is nobody with this handle',
      'nobody',
      {},
      { found: false, reason: 'not_found', did: '', quorId: 'nobody', nickname: 'nobody' },
    ],
    ['rejects an invalid handle', 'a b', {}, { found: false, reason: 'invalid' }],
  ];
  test.each(cases)(
    'people are found by their exact handle or DID: a search %s',
    async (_what, query, answers, expected) => {
      expect(await open(answers).service.findUserRemote(query, ME, 'me')).toMatchObject(expected);
    },
  );

  test('a search forgets handles that the gateway does not know any more, and uses the cache if the gateway does not answer', async () => {
    const { service, answers } = open();
    service.registerQuorId('bea', BEA, 'Bea', '🐝');
    for (const trouble of noAnswers) {
      for (const handle of ['bea', 'cal'])
        for (const path of ['/quorid/search/', '/quorid/']) answers[path + handle] = trouble;
      expect(await service.findUserRemote('bea', ME, 'me')).toMatchObject({ found: true, did: BEA, nickname: 'Bea' });
      expect(await service.findUserRemote('cal', ME, 'me')).toMatchObject({ found: false, reason: 'unanswered' });
    }
    for (const path of Object.keys(answers)) answers[path] = 404;
    expect(await service.findUserRemote('bea', ME, 'me')).toMatchObject({ found: false, reason: 'not_found' });
    expect([service.lookupDidByQuorId('bea'), service.lookupQuorIdByDid(BEA)]).toEqual([null, null]);
  });
});

describe("how the user's handle is published", () => {
  test("publishing the user's handle is tried three times in all", async () => {
    const { service, asked } = open({ '/quorid/register': 500 });
    expect(await service.publishToGateway('me_1', ME, 'Me', '🙂')).toBe(false);
    await vi.advanceTimersByTimeAsync(1_499);
    expect(asked).toHaveLength(1);
    await vi.advanceTimersByTimeAsync(1);
    expect(asked).toHaveLength(2);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(asked).toHaveLength(3);
  });

  test("a failed attempt to publish the user's name is not repeated after a newer name was published", async () => {
    const { service, asked, answers } = open({ '/quorid/register': offline });
    await service.publishToGateway('me_1', ME, 'Old', '🙂');
    answers['/quorid/register'] = {};
    expect(await service.publishToGateway('me_1', ME, 'New', '🙂')).toBe(true);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(asked).toHaveLength(2);
  });

  test('if another person has the handle, publishing is not tried again and the user is told', async () => {
    const page = new EventTarget();
    vi.stubGlobal('dispatchEvent', page.dispatchEvent.bind(page));
    const conflicts: unknown[] = [];
    page.addEventListener('quorid:conflict', (event) => conflicts.push((event as CustomEvent).detail));
    const { service, asked } = open({ '/quorid/register': 409 });
    await service.publishToGateway('@Taken', ME, 'Me', '🙂');
    await vi.advanceTimersByTimeAsync(60_000);
    expect([asked.length, conflicts]).toEqual([1, [{ quorId: 'taken' }]]);
  });
});
