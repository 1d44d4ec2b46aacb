/** The phone's key store. It keeps the vault's password and returns it after a fingerprint or face check. */
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import { type NativeBridge, nativeBridge } from '../device/nativeBridge';
import type { LocalKey } from '../device/persistedNames';

/** Remembers that the phone stores a password, so that the app need not ask the phone. */
const BIOMETRIC_SECRET_EXISTS_KEY: LocalKey = 'halvex_native_bio_sealed_v1';

export interface BiometricKeystorePlugin {
  isAvailable(): Promise<{ available: boolean }>;
  hasSecret(): Promise<{ hasSecret: boolean }>;
  sealSecret(options: { secret: string }): Promise<{ ok: boolean }>;
  unsealSecret(): Promise<{ secret?: string }>;
  clearSecret(): Promise<void>;
}
declare module '../device/nativeBridge' {
  interface NativePlugins {
    BiometricKeystore: BiometricKeystorePlugin;
  }
}

export function createBiometricKeystoreBridge(native: NativeBridge) {
  return {
    hasSealedMarker: (): boolean => native.isNative() && readLocal(BIOMETRIC_SECRET_EXISTS_KEY) === '1',

    /** Stores the password in the phone's key store. Throws if the phone refuses. */
    async sealSecret(secret: string): Promise<boolean> {
      if (!secret || !native.isNative()) return false;
      const { ok } = await native.call('BiometricKeystore', 'sealSecret', { secret });
      if (ok) writeLocal(BIOMETRIC_SECRET_EXISTS_KEY, '1');
      return ok === true;
    },

    /** Asks for the fingerprint or face. Throws if the user cancels. */
    async unsealSecret(): Promise<string> {
      if (!native.isNative())
        throw new Error(
          'Biometric Vault unlock requires Android Keystore or WebAuthn PRF; please enter your master password',
        );
      const { secret } = await native.call('BiometricKeystore', 'unsealSecret');
      if (!secret) throw new Error('Biometric keystore unseal returned empty secret');
      return secret;
    },

    async clearSecret(): Promise<void> {
      removeLocal(BIOMETRIC_SECRET_EXISTS_KEY);
      if (native.isNative()) await native.call('BiometricKeystore', 'clearSecret').catch(() => {});
    },
  };
}

export type BiometricKeystoreBridge = ReturnType<typeof createBiometricKeystoreBridge>;
export const BiometricKeystoreBridge = createBiometricKeystoreBridge(nativeBridge);
