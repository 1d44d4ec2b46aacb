/*
 * Asks for the PIN and, as soon as the field reports it complete, sets `appLocked` to `false` in
 * the store if `verifyAppLockPin` accepts it.
 */
import { useState } from 'react';
import { verifyAppLockPin } from '../crypto/vault/appLock';
import { useStore } from '../foundation/app';
import { PinField } from '../ui';

export function LockScreen() {
  const store = useStore();
  const [pin, setPin] = useState('');
  return (
    <PinField
      label="PIN"
      value={pin}
      onChange={setPin}
      onComplete={async (full) => (await verifyAppLockPin(full)) && store.set('appLocked', false)}
    />
  );
}
