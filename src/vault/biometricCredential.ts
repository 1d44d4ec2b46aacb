/**
 * Biometric unlock in browsers (WebAuthn): by fingerprint, face or the device's own PIN. No server is involved; the signature is checked on
 * this device with the stored public key.
 */
import { readLocal, removeLocal, writeLocal, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { fromBase64, randomBytes, toBase64, utf8 } from '../foundation/bytes';
import { parseFields, readFilledText, readNumber } from '../foundation/readers';
import { paymentPin } from './storedPins';
import type { CredentialKey } from './verifyWebAuthnAssertion';

const BIOMETRIC_CREDENTIAL_ID_KEY: LocalKey = 'quor_payment_bio_cred_id_v1';
const BIOMETRIC_PUBLIC_KEY_KEY: LocalKey = 'quor_payment_bio_pubkey_v1';
const PAYMENT_BIOMETRICS_ENABLED_KEY: LocalKey = 'quor_payment_bio_enabled_v1';
const APP_LOCK_BIOMETRICS_KEY: LocalKey = 'halvex_biometric_enabled_v1';

const WEBAUTHN_ES256_ALGORITHM_ID = -7;
const WEBAUTHN_RS256_ALGORITHM_ID = -257;
const BIOMETRIC_PROMPT_TIMEOUT_MS = 60_000;

const rpId = () => location.hostname || 'localhost';

const isRegistered = (): boolean =>
  Boolean(readLocal(BIOMETRIC_CREDENTIAL_ID_KEY) && readLocal(BIOMETRIC_PUBLIC_KEY_KEY));

function setEnabled(enabled: boolean): void {
  if (enabled && !isRegistered()) return;
  writeLocal(PAYMENT_BIOMETRICS_ENABLED_KEY, String(enabled));
  if (enabled) writeLocal(APP_LOCK_BIOMETRICS_KEY, '1');
  else removeLocal(APP_LOCK_BIOMETRICS_KEY);
}

async function isSupported(): Promise<boolean> {
  const { PublicKeyCredential: platform } = globalThis;
  if (!platform) return false;
  try {
    return (await platform.isUserVerifyingPlatformAuthenticatorAvailable?.()) ?? true;
  } catch {
    return false;
  }
}

function loadCredential(): { id: BufferSource; key: CredentialKey } {
  const id = fromBase64(readLocal(BIOMETRIC_CREDENTIAL_ID_KEY) ?? '');
  const stored = readLocal(BIOMETRIC_PUBLIC_KEY_KEY);
  if (!id?.length || !stored) throw new Error('Biometrics not registered yet');
  const fields = parseFields(stored);
  if (!fields) throw new Error('Biometric public key record corrupted');
  const spkiBase64 = readFilledText(fields.spkiBase64);
  if (!spkiBase64) throw new Error('Biometric public key missing');
  return { id, key: { spkiBase64, alg: readNumber(fields.alg) ?? WEBAUTHN_ES256_ALGORITHM_ID } };
}

export const biometricCredential = {
  isBiometricSupported: isSupported,
  isBiometricRegistered: isRegistered,
  isBiometricEnabled: (): boolean => isRegistered() && readLocal(PAYMENT_BIOMETRICS_ENABLED_KEY) !== 'false',
  /** Biometric unlock cannot be switched on before a fingerprint or face is registered. */
  setBiometricEnabled: setEnabled,

  async registerBiometric(userId = 'quor-vault-user', displayName = 'Halvex Owner'): Promise<true> {
    if (!(await isSupported())) throw new Error('Hardware biometrics not supported on this device');
    const credential = (await navigator.credentials.create({
      publicKey: {
        challenge: randomBytes(32),
        rp: { name: 'Halvex Vault', id: rpId() },
        user: { id: utf8(userId), name: displayName, displayName },
        pubKeyCredParams: [WEBAUTHN_ES256_ALGORITHM_ID, WEBAUTHN_RS256_ALGORITHM_ID].map((alg) => ({
          type: 'public-key',
          alg,
        })),
        authenticatorSelection: {
          authenticatorAttachment: 'platform',
          userVerification: 'required',
          residentKey: 'preferred',
        },
        timeout: BIOMETRIC_PROMPT_TIMEOUT_MS,
        attestation: 'none',
      },
    })) as PublicKeyCredential | null;
    if (!credential) throw new Error('Biometric registration was cancelled');
    const response = credential.response as AuthenticatorAttestationResponse;
    const spki = response.getPublicKey?.();
    if (!spki) throw new Error('Hardware biometric public key unavailable');
    const key: CredentialKey = {
      spkiBase64: toBase64(new Uint8Array(spki)),
      alg: response.getPublicKeyAlgorithm?.() ?? WEBAUTHN_ES256_ALGORITHM_ID,
    };
    if (
      !writeLocal(BIOMETRIC_CREDENTIAL_ID_KEY, toBase64(new Uint8Array(credential.rawId))) ||
      !writeLocalJson(BIOMETRIC_PUBLIC_KEY_KEY, key)
    )
      throw new Error('The credential could not be stored');
    setEnabled(true);
    return true;
  },

  /** Asks for the fingerprint or face. Throws if the user cancels or the signature is invalid. */
  async authenticateBiometric(): Promise<true> {
    const { id, key } = loadCredential();
    const challenge = randomBytes(32);
    const credential = (await navigator.credentials.get({
      publicKey: {
        challenge,
        rpId: rpId(),
        allowCredentials: [{ id, type: 'public-key', transports: ['internal'] }],
        userVerification: 'required',
        timeout: BIOMETRIC_PROMPT_TIMEOUT_MS,
      },
    })) as PublicKeyCredential | null;
    if (!credential) throw new Error('Biometric verification failed');
    const { verifyWebAuthnAssertion } = await import('./verifyWebAuthnAssertion');
    const expected = { challenge, origin: location.origin, rpId: rpId(), key };
    if (!(await verifyWebAuthnAssertion(credential.response as AuthenticatorAssertionResponse, expected)))
      throw new Error('Biometric signature verification failed');
    paymentPin.attempts.clear();
    return true;
  },

  getBiometricStatus: async (): Promise<{ isSupported: boolean; isRegistered: boolean; isEnabled: boolean }> => ({
    isSupported: await isSupported(),
    isRegistered: isRegistered(),
    isEnabled: biometricCredential.isBiometricEnabled(),
  }),
};
