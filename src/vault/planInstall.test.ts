import { expect, test } from 'vitest';
import { type ArrivingSecrets, type DeviceState, planInstall } from './planInstall';

const vault = { isSame: true, hasWords: true };
const [phrase, key, nothing] = [
  { hasPassword: true, hasWords: true },
  { hasPassword: true, hasWords: false },
  { hasPassword: false, hasWords: false },
];

const cases: [what: string, found: DeviceState, brought: ArrivingSecrets, way: string, mustAsk?: 'asks'][] = [
  ['on a new device replaces nothing', { whose: 'nobody', isRunning: false, vault: null }, phrase, 'moveIn'],
  [
    'keeps the vault if the same account is signed in, and the user enters no new password',
    { whose: 'same', isRunning: true, vault },
    nothing,
    'join',
  ],
  [
    'replaces only the vault if the same account is signed in, and the user enters a new password',
    { whose: 'same', isRunning: true, vault },
    phrase,
    'lockAnew',
  ],
  [
    'replaces only the vault if the same account is signed in, but its vault was lost',
    { whose: 'same', isRunning: true, vault: null },
    phrase,
    'lockAnew',
  ],
  [
    'replaces everything if the same account was signed out',
    { whose: 'nobody', isRunning: false, vault },
    phrase,
    'moveIn',
  ],
  [
    'asks before it replaces the account of another person',
    { whose: 'other', isRunning: true, vault: { isSame: false, hasWords: true } },
    phrase,
    'moveIn',
    'asks',
  ],
  [
    'asks before it deletes the chats of another person whose vault was lost',
    { whose: 'other', isRunning: false, vault: null },
    phrase,
    'moveIn',
    'asks',
  ],
  // In the following cases, the recovery phrase is only in the vault on the device.
  [
    'by its private key keeps the vault if the same account is signed in',
    { whose: 'same', isRunning: true, vault },
    key,
    'join',
  ],
  [
    'by its private key asks before it replaces the vault if the same account is locked',
    { whose: 'same', isRunning: false, vault },
    key,
    'lockAnew',
    'asks',
  ],
  [
    'by its private key asks before it replaces the vault if the same account was signed out',
    { whose: 'nobody', isRunning: false, vault },
    key,
    'moveIn',
    'asks',
  ],
];

test.each(cases)('installing an account %s', (_what, found, brought, way, mustAsk) => {
  expect(planInstall(found, brought)).toEqual({ way, mustAsk: mustAsk === 'asks' });
});
