/*
 * Checks as a table how the installation of an account is decided, and when the user has to be
 * asked first. Each row pairs what is on the device with what the user brings, and gives the
 * expected way. The decision depends on nothing but these two values, so the rows can share
 * objects and need no setup.
 */
import { expect, test } from 'vitest';
import { type ArrivingSecrets, type DeviceState, planInstall } from './planInstall';

const vault = { isSame: true, hasWords: true };
/**
 * A password means that a new vault could be made. `key` is the risky case: a vault made from it
 * would lack the recovery phrase.
 */
const [phrase, key, nothing] = [
  { hasPassword: true, hasWords: true },
  { hasPassword: true, hasWords: false },
  { hasPassword: false, hasWords: false },
];

/**
 * A row without the last entry expects that the user is not asked; the test turns the missing
 * entry into false, so a needless question fails too. In the last row, `whose` is 'nobody', which
 * gives 'moveIn', and the old vault has words that the key lacks while no account is running, so
 * the user is asked.
 */
const cases: [what: string, found: DeviceState, brought: ArrivingSecrets, way: string, mustAsk?: 'asks'][] = [
  ['a new device has nothing to delete', { whose: 'nobody', isRunning: false, vault: null }, phrase, 'moveIn'],
  [
    'the vault stays if the same account is signed in, and the user enters no new password',
    { whose: 'same', isRunning: true, vault },
    nothing,
    'join',
  ],
  [
    'only the vault is replaced if the same account is signed in, and the user enters a new password',
    { whose: 'same', isRunning: true, vault },
    phrase,
    'lockAnew',
  ],
  [
    'only the vault is replaced if the same account is signed in, but its vault was lost',
    { whose: 'same', isRunning: true, vault: null },
    phrase,
    'lockAnew',
  ],
  [
    'everything is replaced if the same account was signed out',
    { whose: 'nobody', isRunning: false, vault },
    phrase,
    'moveIn',
  ],
  [
    'the user is asked if the account of another person is signed in',
    { whose: 'other', isRunning: true, vault: { isSame: false, hasWords: true } },
    phrase,
    'moveIn',
    'asks',
  ],
  [
    'the user is asked if there are chats of another person whose vault was lost',
    { whose: 'other', isRunning: false, vault: null },
    phrase,
    'moveIn',
    'asks',
  ],
  // In the following cases, the recovery phrase is only in the vault on the device.
  [
    'a private key leaves the vault as it is if the same account is signed in',
    { whose: 'same', isRunning: true, vault },
    key,
    'join',
  ],
  [
    'a private key replaces the vault only after a question if the same account is locked',
    { whose: 'same', isRunning: false, vault },
    key,
    'lockAnew',
    'asks',
  ],
  [
    'a private key replaces the vault only after a question if the same account was signed out',
    { whose: 'nobody', isRunning: false, vault },
    key,
    'moveIn',
    'asks',
  ],
];

test.each(cases)(
  'installing an account asks the user before it deletes what may exist nowhere else: %s',
  (_what, found, brought, way, mustAsk) => {
    expect(planInstall(found, brought)).toEqual({ way, mustAsk: mustAsk === 'asks' });
  },
);
