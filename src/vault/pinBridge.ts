/** Stores the vault's password encrypted with a 6-digit PIN, so that the PIN opens the vault on this device. */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { openWithPassword, readPasswordBox, sealWithPassword } from './passwordBox';
import { isSixDigits } from './storedPins';

const PIN_ENCRYPTED_PASSWORD_KEY: LocalKey = 'halvex_vault_pin_bridge_v1';

export async function writePinBridge(password: string, pin: string): Promise<void> {
  if (isSixDigits(pin)) writeLocalJson(PIN_ENCRYPTED_PASSWORD_KEY, await sealWithPassword(password, pin));
}

/** Returns the vault's password, or null for a wrong PIN. */
export async function readPinBridge(pin: string): Promise<string | null> {
  const box = readPasswordBox(readLocalJson(PIN_ENCRYPTED_PASSWORD_KEY));
  return box && openWithPassword(box, pin);
}
