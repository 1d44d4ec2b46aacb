import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import {
  clearCustomGatewayOrigin,
  getCustomGatewayOrigin,
  getSiblingGateways,
  normalizeGatewayOrigin,
  resolveBlobHttpBase,
  resolveHttpBase,
  resolvePublicOrigin,
  resolveWsUrl,
  setCurrentGateway,
  setCustomGatewayOrigin,
  setSiblingGateways,
} from './origin';
import { setLocale } from './translate';

beforeEach(() => setLocale('en'));
afterEach(() => vi.unstubAllGlobals());

test.each([
  ['localhost:8080', 'https://localhost:8080'],
  ['HTTP://LocalHost:8080/x?y#z', 'http://localhost:8080'],
  ['http://[::1]:9000', 'http://[::1]:9000'],
  ['http://127.0.0.1', 'http://127.0.0.1'],
  ['https://me:pass@gate.example:443/path', 'https://gate.example'],
  ['http://gate.example', null],
  ['   ', null],
  ['https://', null],
])('the gateway address %j is read as %j', (typed, origin) => expect(normalizeGatewayOrigin(typed)).toBe(origin));

test('all requests go to the gateway that the user has chosen, and an invalid address is refused', () => {
  stubPage('https://halvex.example/app');
  expect(resolveHttpBase()).toBe('https://halvex.example');
  expect(setCustomGatewayOrigin('http://127.0.0.1:8080/')).toBe('http://127.0.0.1:8080');
  expect(() => setCustomGatewayOrigin('http://gate.example')).toThrow('Not a gateway address');
  expect([resolveHttpBase(), resolveBlobHttpBase('https://other.example/'), resolveWsUrl()]).toEqual([
    'http://127.0.0.1:8080',
    'http://127.0.0.1:8080',
    'ws://127.0.0.1:8080/ws',
  ]);
  localStorage.setItem('halvex_custom_gateway_origin_v1', 'http://broken.example');
  expect([getCustomGatewayOrigin(), resolveHttpBase()]).toEqual([null, 'https://halvex.example']);
});

test('a page that came over plain HTTP from another machine does not connect to the gateway', () => {
  stubPage('http://halvex.example/');
  expect(resolveWsUrl).toThrow('Insecure gateway WebSocket scheme forbidden outside localhost');
  stubPage('https://localhost:9000/');
  expect(resolveWsUrl()).toBe('wss://localhost:9000/ws');
});

test('HTTPS requests go to the gateway to which the app is connected, but only if it is known to serve the same people', () => {
  stubPage('https://halvex.example/app');
  const [second, third] = ['https://second.example', 'https://third.example'];
  setCurrentGateway(second);
  expect(resolveHttpBase()).toBe('https://halvex.example');
  setSiblingGateways([second, third]);
  setCurrentGateway(second);
  expect([resolveHttpBase(), resolveBlobHttpBase(resolveHttpBase())]).toEqual([second, second]);
  // Although the app is connected to the second gateway now, invite links still begin with the first one, and the app connects to the first
  // one at its next start.
  expect([resolvePublicOrigin(), resolveWsUrl()]).toEqual(['https://halvex.example', 'wss://halvex.example/ws']);

  setCustomGatewayOrigin('https://mine.example');
  setCurrentGateway(third);
  expect([resolveHttpBase(), getSiblingGateways()]).toEqual(['https://mine.example', []]);
  clearCustomGatewayOrigin();
  expect(resolveHttpBase()).toBe(second);
  setSiblingGateways([third]);
  expect(resolveHttpBase()).toBe('https://halvex.example');
});
