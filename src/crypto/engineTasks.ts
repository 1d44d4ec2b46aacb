/**
 * The requests of the page for which a single function of the crypto engine is enough. The scheduler runs them and stores what they
 * changed.
 */
import { readAsText } from '../foundation/readers';
import type { AuthProof, PrekeyBundle } from '../foundation/records';
import type { CoreIdentity, GroupCiphertext, Payload, Result, SenderKeyDistribution, TaskName } from './actions';
import type { CryptoEngine } from './core/CryptoEngine';
import type { EngineState } from './SerialScheduler';

const REPLACE_SIGNED_PREKEY_AFTER_MS = 604_800_000;

/** Replaces the signed prekey if it is older than a week. Returns whether it was replaced. */
export function rotateSignedPrekeyIfDue(state: EngineState, now: number): boolean {
  const age = now - state.spkRotatedAt;
  // If the stored time of the prekey is in the future, the clock was wrong when it was stored. The prekey is replaced
  // then, too.
  if (age >= 0 && age < REPLACE_SIGNED_PREKEY_AFTER_MS) return false;
  state.engine.rotate_signed_prekey();
  state.engine.ensure_prekeys();
  state.spkRotatedAt = now;
  return true;
}

export const signAuth = (engine: CryptoEngine, { challenge, gatewayDid, ts }: Payload<'SIGN_AUTH'>): AuthProof => ({
  did: (JSON.parse(engine.public_identity()) as CoreIdentity).did,
  identity_key: engine.identity_ed25519_hex(),
  signature: engine.sign_auth(asText(challenge), asText(gatewayDid), Number(ts)),
  ts: Number(ts),
});

export const ENGINE_TASKS: {
  [K in TaskName]: (state: EngineState, payload: Payload<K>, now: number) => Result<K>;
} = {
  SIGN_AUTH: ({ engine }, payload) => signAuth(engine, payload),
  PUBLIC_BUNDLE(state, _, now) {
    const spkRotated = rotateSignedPrekeyIfDue(state, now);
    state.engine.ensure_prekeys();
    return { bundle: JSON.parse(state.engine.public_bundle()) as PrekeyBundle, spkRotated };
  },
  OWNS_BUNDLE: ({ engine }, { bundle }) => engine.owns_bundle(JSON.stringify(bundle)),
  HAS_SESSION: ({ engine }, { peerDid }) => engine.has_session(asText(peerDid)),
  DROP_SESSION({ engine }, { peerDid }) {
    engine.drop_session(asText(peerDid));
    return true;
  },
  GROUP_SENDER_DISTRIBUTION: ({ engine }, { groupId }) =>
    JSON.parse(engine.group_sender_distribution(asText(groupId))) as SenderKeyDistribution,
  GROUP_ACCEPT_DISTRIBUTION({ engine }, { distribution }) {
    engine.group_accept_distribution(JSON.stringify(distribution));
    return true;
  },
  GROUP_ADVANCE_EPOCH({ engine }, { groupId, epoch, from }) {
    const present = JSON.parse(engine.group_sender_distribution(asText(groupId))) as SenderKeyDistribution;
    if (from && from !== present.chain_id) return present;
    return JSON.parse(engine.group_advance_epoch(asText(groupId), Math.max(1, Math.trunc(Number(epoch)) || 1)));
  },
  GROUP_ENCRYPT: ({ engine }, { groupId, plaintext, id }) =>
    JSON.parse(engine.group_encrypt(asText(groupId), asText(plaintext), asText(id))) as GroupCiphertext,
  GROUP_FORGET({ engine }, { groupId }) {
    engine.group_forget(asText(groupId));
    return true;
  },
  SIGN_COMMIT: ({ engine }, { text }) => engine.sign_commit(asText(text)),
  EXPORT_PRIVATE_KEY: ({ engine }) => engine.export_private_key(),
  SET_NICKNAME: ({ engine }, { nickname }) => JSON.parse(engine.set_nickname(asText(nickname))) as CoreIdentity,
};

export const asText = (value: unknown): string => readAsText(value) ?? '';
