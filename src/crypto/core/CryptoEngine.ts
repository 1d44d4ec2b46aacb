/**
 * The interface of the crypto core. An engine holds one identity with its prekeys, sessions and group keys in memory.
 * It stores and sends nothing itself. Structured values are passed as JSON. Every failure is a `CryptoError`, whose
 * text never contains state, keys or plaintext. Everything is synchronous except what derives a key from a passphrase.
 *
 * How it works, and why: docs/security/crypto.md.
 */
import { type Bytes, toHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import { CryptoError } from '../CryptoError';
import { type Account, describeAccount, printAccount, readAccount } from './account';
import { createAccountExport, createBackup, generatePassphrase, openAccountExport, openBackup } from './backup';
import { printBundle, readBundle } from './bundle';
import { bytes, count, groupId, parse, personDid, print } from './codec';
import { identityFromSeed, signCommit, signLogin } from './identity';
import { keyOf, type PeerKeys, printPeerKeys, readPeerKeys } from './peerKeys';
import { createPrekeys, markUsed, type Prekeys, refresh, rotate, unused } from './prekeys';
import { equal, type RandomBytes } from './primitives';
import { safetyNumber } from './safetyNumber';
import { seedFromText, seedToText } from './seed';
import {
  acceptDistribution,
  createOwnKey,
  distributionCodec,
  distributionOf,
  groupCiphertextCodec,
  type OwnKey,
  openFromGroup,
  sealForGroup,
} from './senderKeys';
import {
  closeSessions,
  envelopeCodec,
  forgetExpired,
  hasSession,
  noSessions,
  openMessage,
  type Peer,
  sealMessage,
  startSession,
} from './sessions';
import { createStateRecords, joinRecords } from './stateRecords';
import { withSafeErrors } from './withSafeErrors';

/** What has changed in the crypto engine since the last call of `take_changes`, for the database. */
export type StateChanges = {
  /** The secrets of the account, as `export_identity` returns them. Missing if they have not changed. */
  identity?: string;
  /** The identity keys of other people, as `export_peer_keys` returns them. Missing if they have not changed. */
  peer_keys?: string;
  /**
   * The changed sessions and group keys: one record for each peer, own sender key and group member, by name; null for a deleted one.
   * `join_sessions` joins them into one text.
   */
  sessions: Record<string, string | null>;
};

export type CryptoEngine = {
  /** Creates a new account. This function and the next four return the account's public identity as JSON: {did, nickname, created_at}. */
  generate_identity(nickname: string): string;
  /**
   * `key` is a result of `export_private_key`, or the seed from a vault: 64 or 128 hex digits, with or without "0x" and
   * "quor_sec_" in front.
   */
  import_private_key(key: string, nickname: string): string;
  load_identity(secretExport: string): string;
  set_nickname(nickname: string): string;
  public_identity(): string;
  /** All secrets of the account as JSON: its DID, seed and prekeys. */
  export_identity(): string;
  export_private_key(): string;
  /** The public identity key (Ed25519) in 64 hex digits. */
  identity_ed25519_hex(): string;

  /** The key bundle to publish. Calling this replaces no prekeys, but creates them if there are none yet. */
  public_bundle(): string;
  /** Whether this device made the key bundle, and not another device with the same account. */
  owns_bundle(bundle: string): boolean;
  /** Replaces used one-time prekeys. True if there were some to replace, so the key bundle has to be published again. */
  ensure_prekeys(): boolean;
  opk_count(): number;
  rotate_signed_prekey(): void;

  export_peer_keys(): string;
  import_peer_keys(text: string): void;
  export_sessions(): string;
  /** Replaces all sessions and group keys. The imported ones count as stored, so `take_changes` does not return them. */
  import_sessions(text: string): void;
  /**
   * Returns what has changed in the stored state since the last call. With `everything`, returns the whole state, for a database that is still
   * empty.
   */
  take_changes(everything?: boolean): StateChanges;

  has_session(did: string): boolean;
  drop_session(did: string): void;
  note_peer_identity(did: string, keyHex: string): void;
  /**
   * `bundle` may be empty if there is a session with the peer. `id` is given when this envelope replaces an earlier
   * one, which had that id; otherwise the envelope gets a new id.
   */
  encrypt(did: string, bundle: string, plaintext: string, id?: string): string;
  /** If decrypting fails, the state of the crypto engine does not change. */
  decrypt(envelope: string): string;
  reset_session(did: string, bundle: string, reason: string): string;
  /** The safety number that two people compare: twelve groups of five digits, the same on both devices. */
  safety_number(did: string, keyHex: string): string;

  group_sender_distribution(groupId: string): string;
  group_advance_epoch(groupId: string, epoch: number): string;
  group_accept_distribution(distribution: string): void;
  group_encrypt(groupId: string, plaintext: string, id?: string): string;
  group_decrypt(ciphertext: string): string;
  /** Deletes the sender keys of all members of the group. */
  group_forget(groupId: string): void;

  create_backup(passphrase: string, history: string): Promise<string>;
  open_backup(passphrase: string, backup: string): Promise<string>;
  create_account_export(passphrase: string): Promise<string>;

  /** The signature for a login at the gateway, 128 hex digits. `ts` is the time of the gateway's challenge in milliseconds. */
  sign_auth(challenge: string, gatewayDid: string, ts: number): string;
  /** Signs a group commit. The result has 128 hex digits, and `isCommitOf` verifies it. */
  sign_commit(text: string): string;
};

const MIN_INTERVAL_BETWEEN_EXPIRED_ENCRYPTION_SESSION_CLEANUPS_MS = 3_600_000;
/** Limits the stored group keys of one sender, because a stranger can send keys for any number of invented groups. */
const MAX_GROUPS_WITH_STORED_KEYS_PER_SENDER = 200;

const idOf = (text?: string): Bytes | undefined => (text ? bytes(16).read(text) : undefined);

export type CryptoEngineDeps = { random: RandomBytes; now(): number };

export function createCryptoEngine({ random, now }: CryptoEngineDeps): CryptoEngine {
  let loaded: Account | null = null;
  let peerKeys: PeerKeys = new Map();
  const records = createStateRecords();
  /** The account and the peer keys as the database has them. `take_changes` compares the present ones with them. */
  let stored: { account: Account | null; peerKeys: PeerKeys } = { account: null, peerKeys };

  function account(): Account {
    if (!loaded) throw new CryptoError('crypto engine missing');
    return loaded;
  }
  const me = () => account().identity;

  function setAccount(next: Account): string {
    // Another identity was loaded. The sessions and group keys belong to the former one, so delete them.
    if (loaded && loaded.identity.did !== next.identity.did) records.load(joinRecords([]));
    loaded = next;
    return describeAccount(next);
  }
  const setAccountFromSeed = (seed: Bytes, nickname: string) =>
    setAccount({ identity: identityFromSeed(seed), nickname, createdAt: now(), prekeys: null });

  function prekeys(): Prekeys {
    return account().prekeys ?? setPrekeys(createPrekeys(random, now()));
  }
  function setPrekeys(next: Prekeys): Prekeys {
    // Replace the whole account object, because this shows `take_changes` that the account has changed.
    if (next !== account().prekeys) loaded = { ...account(), prekeys: next };
    return next;
  }

  const peerOf = (did: Did): Peer => records.get('peer', did) ?? noSessions;
  function notePeer(did: Did, key: Bytes) {
    if (!peerKeys.has(did)) peerKeys = new Map(peerKeys).set(did, key);
  }

  let lastExpiryCheckAt = 0;
  function deleteExpiredSessions() {
    lastExpiryCheckAt = now();
    for (const [did, peer] of records.all('peer')) {
      const kept = forgetExpired(peer, now());
      if (kept !== peer) records.set('peer', did, kept);
    }
  }

  function newSession(peer: Peer, did: Did, bundleText: string): Peer {
    const bundle = readBundle(bundleText, did);
    const next = startSession(peer, me(), bundle, random);
    notePeer(did, bundle.identity_key);
    return next;
  }
  function send(peer: Peer, message: { recipient: Did; plaintext: string; isReset?: boolean; id?: Bytes }): string {
    const sealed = sealMessage(peer, { sender: me().did, ...message }, random);
    records.set('peer', message.recipient, sealed.peer);
    return print(envelopeCodec, sealed.envelope);
  }

  function ownKey(group: GroupId): OwnKey {
    return records.get('own', group) ?? setOwnKey(group, createOwnKey(1, random));
  }
  function setOwnKey(group: GroupId, key: OwnKey): OwnKey {
    records.set('own', group, key);
    return key;
  }
  const distribute = (group: GroupId, key: OwnKey) => print(distributionCodec, distributionOf(key, group, me()));

  return withSafeErrors<CryptoEngine>({
    generate_identity: (nickname) => setAccountFromSeed(random(32), nickname),
    import_private_key: (key, nickname) => setAccountFromSeed(seedFromText(key), nickname),
    load_identity(secretExport) {
      const described = setAccount(readAccount(secretExport));
      stored = { ...stored, account: loaded };
      return described;
    },
    set_nickname: (nickname) => setAccount({ ...account(), nickname }),
    public_identity: () => describeAccount(account()),
    export_identity() {
      prekeys();
      return printAccount(account());
    },
    export_private_key: () => seedToText(me().seed),
    identity_ed25519_hex: () => toHex(me().signing.public),

    public_bundle: () => printBundle(me(), prekeys()),
    owns_bundle(text) {
      const { prekey } = readBundle(text, me().did);
      return prekeys().prekeys.some(({ agreement }) => equal(agreement.public, prekey));
    },
    ensure_prekeys() {
      if (Math.abs(now() - lastExpiryCheckAt) >= MIN_INTERVAL_BETWEEN_EXPIRED_ENCRYPTION_SESSION_CLEANUPS_MS)
        deleteExpiredSessions();
      const before = prekeys();
      return unused(setPrekeys(refresh(before, random, now()))).length !== unused(before).length;
    },
    opk_count: () => unused(prekeys()).length,
    rotate_signed_prekey: () => void setPrekeys(rotate(prekeys(), random, now())),

    export_peer_keys: () => printPeerKeys(peerKeys),
    import_peer_keys(text) {
      peerKeys = readPeerKeys(text);
      stored = { ...stored, peerKeys };
    },
    export_sessions: () => records.print(),
    import_sessions: (text) => records.load(text),
    take_changes(everything = false) {
      if (loaded) prekeys();
      const changes: StateChanges = { sessions: records.takeChanges(everything) };
      if (loaded && (everything || loaded !== stored.account)) changes.identity = printAccount(loaded);
      if (everything || peerKeys !== stored.peerKeys) changes.peer_keys = printPeerKeys(peerKeys);
      stored = { account: loaded, peerKeys };
      return changes;
    },

    has_session: (did) => hasSession(peerOf(normalizeDid(did))),
    drop_session(did) {
      const known = records.get('peer', normalizeDid(did));
      if (known && hasSession(known)) records.set('peer', normalizeDid(did), closeSessions(known, now()));
    },
    note_peer_identity(did, keyHex) {
      const key = keyOf(normalizeDid(did), keyHex);
      if (key) notePeer(normalizeDid(did), key);
    },
    encrypt(did, bundle, plaintext, id) {
      const recipient = personDid.read(normalizeDid(did));
      const known = peerOf(recipient);
      const peer = hasSession(known) || !bundle ? known : newSession(known, recipient, bundle);
      return send(peer, { recipient, plaintext, id: idOf(id) });
    },
    decrypt(text) {
      const envelope = parse(envelopeCodec, text);
      if (envelope.recipient_did !== me().did)
        throw new CryptoError('decryption failure or authentication tag mismatch');
      const { sender_did: sender } = envelope;
      const { peer, plaintext, accepted } = openMessage(peerOf(sender), envelope, me(), prekeys, now());
      records.set('peer', sender, peer);
      if (accepted) {
        notePeer(sender, accepted.peerKey);
        setPrekeys(markUsed(prekeys(), accepted.oneTime, accepted.tag, now()));
      }
      return plaintext;
    },
    reset_session(did, bundle, reason) {
      const recipient = personDid.read(normalizeDid(did));
      const peer = newSession(closeSessions(peerOf(recipient), now()), recipient, bundle);
      return send(peer, { recipient, plaintext: reason, isReset: true });
    },
    safety_number(did, keyHex) {
      const peer = normalizeDid(did);
      const identityKey = keyOf(peer, keyHex) ?? peerKeys.get(peer);
      if (!identityKey) throw new CryptoError('session not established');
      return safetyNumber({ did: me().did, identityKey: me().signing.public }, { did: peer, identityKey });
    },

    group_sender_distribution(id) {
      const group = groupId.read(normalizeDid(id));
      return distribute(group, ownKey(group));
    },
    group_advance_epoch(id, epoch) {
      const group = groupId.read(normalizeDid(id));
      return distribute(group, setOwnKey(group, createOwnKey(count.read(epoch), random)));
    },
    group_accept_distribution(text) {
      const distribution = parse(distributionCodec, text);
      const { group_id: group, sender_did: sender } = distribution;
      const known = records.get('member', `${group} ${sender}`);
      const next = acceptDistribution(known ?? [], distribution, now());
      if (next === known) return;
      records.set('member', `${group} ${sender}`, next);
      if (known) return;
      const ofSender = records.all('member').filter(([key]) => key.endsWith(` ${sender}`));
      for (const [key] of ofSender.slice(0, -MAX_GROUPS_WITH_STORED_KEYS_PER_SENDER)) records.set('member', key, null);
    },
    group_encrypt(did, plaintext, id) {
      const group = groupId.read(normalizeDid(did));
      const { own, ciphertext } = sealForGroup(ownKey(group), { group, me: me(), plaintext, id: idOf(id) }, random);
      setOwnKey(group, own);
      return print(groupCiphertextCodec, ciphertext);
    },
    group_decrypt(text) {
      const message = parse(groupCiphertextCodec, text);
      const member = `${message.group_id} ${message.sender_did}`;
      const { known, plaintext } = openFromGroup(records.get('member', member) ?? [], message);
      records.set('member', member, known);
      return plaintext;
    },
    group_forget(id) {
      const group = groupId.read(normalizeDid(id));
      if (records.get('own', group)) records.set('own', group, null);
      for (const [member] of records.all('member'))
        if (member.startsWith(`${group} `)) records.set('member', member, null);
    },

    create_backup: (passphrase, history) => createBackup(passphrase, history, random),
    open_backup: openBackup,
    create_account_export: (passphrase) =>
      createAccountExport(passphrase, printAccount({ ...account(), prekeys: null }), random),

    sign_auth: (challenge, gatewayDid, ts) => signLogin(me(), challenge, gatewayDid, ts),
    sign_commit: (text) => signCommit(me(), text),
  });
}

/** Joins the stored session records into the text that `import_sessions` takes. */
export const join_sessions = (records: Readonly<Record<string, string>>): string =>
  joinRecords(Object.entries(records));

/** `open_account_export` returns the account's secrets in the form that `load_identity` takes. */
export const { open_account_export, generate_backup_passphrase } = withSafeErrors({
  open_account_export: openAccountExport,
  generate_backup_passphrase: generatePassphrase,
});
