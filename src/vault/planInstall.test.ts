import { expect, test } from 'vitest';
import { type ArrivingSecrets, type DeviceState, planInstall } from './planInstall';

const vault = { isSame: true, hasWords: true };
const [phrase, key, nothing] = [
  { hasPassword: true, hasWords: true },
  { hasPassword: true, hasWords: false },
  { hasPassword: false, hasWords: false },
];

const cases: [what: string, found: DeviceState, brought: ArrivingSecrets, way: string, mustAsk?: 'asks'][] = [
  ['a new device', { whose: 'nobody', isRunning: false, vault: null }, phrase, 'moveIn'],
  ['its own device, without a new password', { whose: 'same', isRunning: true, vault }, nothing, 'join'],
  ['its own device, with a new password', { whose: 'same', isRunning: true, vault }, phrase, 'lockAnew'],
  ['its own device, whose vault was lost', { whose: 'same', isRunning: true, vault: null }, phrase, 'lockAnew'],
  ['after signing out', { whose: 'nobody', isRunning: false, vault }, phrase, 'moveIn'],
  [
    "somebody else's device",
    { whose: 'other', isRunning: true, vault: { isSame: false, hasWords: true } },
    phrase,
    'moveIn',
    'asks',
  ],
  [
    'the chats of somebody whose vault was lost',
    { whose: 'other', isRunning: false, vault: null },
    phrase,
    'moveIn',
    'asks',
  ],
  // In these cases the recovery phrase is only in the vault on the device.
  ['the key alone, while the account runs', { whose: 'same', isRunning: true, vault }, key, 'join'],
  ['the key alone, at the gate', { whose: 'same', isRunning: false, vault }, key, 'lockAnew', 'asks'],
  ['the key alone, after signing out', { whose: 'nobody', isRunning: false, vault }, key, 'moveIn', 'asks'],
];

test.each(cases)(
  'what happens to the account on the device when another one is installed: %s',
  (_what, found, brought, way, mustAsk) => {
    expect(planInstall(found, brought)).toEqual({ way, mustAsk: mustAsk === 'asks' });
  },
);
