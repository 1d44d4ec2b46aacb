import { afterEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { authHeadersForDid, getDaemonToken, saveDaemonToken } from './daemonTokens';

afterEach(() => vi.unstubAllGlobals());

test('each gateway has its own access token, and requests use that of the current gateway', () => {
  stubPage('https://halvex.example/');
  saveDaemonToken(' DID:quor:A ', ' home ');
  saveDaemonToken('did:quor:a', 'away', 'wss://other.example/ws');
  saveDaemonToken('did:quor:a', '  ', 'wss://other.example/ws');
  expect(authHeadersForDid('did:quor:a')).toEqual({ Authorization: 'Bearer home' });
  expect(getDaemonToken('did:quor:A', 'https://other.example')).toBe('away');
  expect([getDaemonToken('did:quor:a', 'https://third.example'), getDaemonToken('')]).toEqual([null, null]);
  expect(authHeadersForDid('did:quor:b')).toEqual({});
});

test.each(['{broken', '[]', '"text"'])(
  'stored access tokens that are damaged (%s) are replaced by new ones',
  (text) => {
    stubPage();
    localStorage.setItem('halvex_daemon_tokens_v2', text);
    expect(getDaemonToken('did:quor:a')).toBe(null);
    saveDaemonToken('did:quor:a', 'new');
    expect(getDaemonToken('did:quor:a')).toBe('new');
  },
);
