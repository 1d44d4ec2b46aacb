import { expect, test } from 'vitest';
import { type ArrivingSecrets, type DeviceState, planInstall } from './planInstall';

const vault = { isSame: true, hasWords: true };
const [phrase, key, nothing] = [
  { hasPassword: true, hasWords: true },
  { hasPassword: true, hasWords: false },
  { hasPassword: false, hasWords: false },
];

const cases: [what: string, found: DeviceState, brought: ArrivingSecrets, way: string, mustAsk?: 'asks'][] = [
  ['the device is new', { whose: 'nobody', isRunning: false, vault: null }, phrase, 'moveIn'],
  [
    'the same account is signed in, and the user enters no new password',
    { whose: 'same', isRunning: true, vault },
    nothing,
    'join',
  ],
  [
    'the same account is signed in, and the user enters a new password',
    { whose: 'same', isRunning: true, vault },
    phrase,
    'lockAnew',
  ],
  [
    'the same account is signed in, but its vault was lost',
    { whose: 'same', isRunning: true, vault: null },
    phrase,
    'lockAnew',
  ],
  ['the same account was signed out', { whose: 'nobody', isRunning: false, vault }, phrase, 'moveIn'],
  [
    'the account of another person is signed in',
    { whose: 'other', isRunning: true, vault: { isSame: false, hasWords: true } },
    phrase,
    'moveIn',
    'asks',
  ],
  [
    'there are chats of another person, whose vault was lost',
    { whose: 'other', isRunning: false, vault: null },
    phrase,
    'moveIn',
    'asks',
  ],
  // In these cases the user enters the private key, and the recovery phrase is only in the vault on the device.
  [
    'the user enters the private key while the same account is signed in',
    { whose: 'same', isRunning: true, vault },
    key,
    'join',
  ],
  [
    'the user enters the private key on the sign-in screen of the same account',
    { whose: 'same', isRunning: false, vault },
    key,
    'lockAnew',
    'asks',
  ],
  [
    'the user enters the private key after signing out',
    { whose: 'nobody', isRunning: false, vault },
    key,
    'moveIn',
    'asks',
  ],
];

test.each(cases)(
  'whether installing an account keeps or replaces what is on the device: %s',
  (_what, found, brought, way, mustAsk) => {
    expect(planInstall(found, brought)).toEqual({ way, mustAsk: mustAsk === 'asks' });
  },
);
