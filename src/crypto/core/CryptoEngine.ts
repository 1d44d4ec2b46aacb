/**
 * The crypto core's front door. One engine holds one identity with its prekeys, sessions and group keys, in memory:
 * it stores and sends nothing. Structured values pass as JSON text. A failing operation throws a `CryptoError`, whose
 * text never quotes state, keys or plaintext. Everything is synchronous but what stretches a passphrase.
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
import { guarded } from './guarded';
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
  openMessage,
  type Peer,
  sealMessage,
  startSession,
  stranger,
} from './sessions';
import { createStateRecords, joinRecords } from './stateRecords';

/** What changed since the last `take_changes`, ready to be stored. */
export type StateChanges = {
  /** The new `export_identity`, when it changed. */
  identity?: string;
  /** The new `export_peer_keys`, when it changed. */
  peer_keys?: string;
  /** One record per peer and per group, by name; null for one that is gone. `join_sessions` puts them together again. */
  sessions: Record<string, string | null>;
};

export type CryptoEngine = {
  /** These five answer {did, nickname, created_at}. */
  generate_identity(nickname: string): string;
  /** Takes what `export_private_key` gives, or the seed of a vault: 64 or 128 hex digits after "0x" and/or "quor_sec_". */
  import_private_key(key: string, nickname: string): string;
  load_identity(secretExport: string): string;
  set_nickname(nickname: string): string;
  public_identity(): string;
  /** The secret export, a JSON object with `did`: seed and prekey secrets. */
  export_identity(): string;
  export_private_key(): string;
  /** 64 hex digits. */
  identity_ed25519_hex(): string;

  /** The bundle to publish. Making it changes nothing. */
  public_bundle(): string;
  /** Whether a bundle of this identity was made here, and not on another device that holds the same account. */
  owns_bundle(bundle: string): boolean;
  /** Fills the one-time prekeys up; true when there were some to add, so that the bundle changed. */
  ensure_prekeys(): boolean;
  opk_count(): number;
  rotate_signed_prekey(): void;

  export_peer_keys(): string;
  import_peer_keys(text: string): void;
  export_sessions(): string;
  /** Replaces all sessions and group keys. What an import brings counts as stored already. */
  import_sessions(text: string): void;
  /** `everything` gives the whole state, as for an empty database. */
  take_changes(everything?: boolean): StateChanges;

  has_session(did: string): boolean;
  drop_session(did: string): void;
  note_peer_identity(did: string, keyHex: string): void;
  /** `bundle` may be empty when there is a session. `id`: that of an envelope in whose place this one goes; otherwise it gets a new one. */
  encrypt(did: string, bundle: string, plaintext: string, id?: string): string;
  /** A failure leaves everything as it was. */
  decrypt(envelope: string): string;
  reset_session(did: string, bundle: string, reason: string): string;
  /** Twelve groups of five digits, the same on both sides. */
  safety_number(did: string, keyHex: string): string;

  group_sender_distribution(groupId: string): string;
  group_advance_epoch(groupId: string, epoch: number): string;
  group_accept_distribution(distribution: string): void;
  group_encrypt(groupId: string, plaintext: string, id?: string): string;
  group_decrypt(ciphertext: string): string;
  /** Drops the keys of everybody in the group. */
  group_forget(groupId: string): void;

  create_backup(passphrase: string, history: string): Promise<string>;
  open_backup(passphrase: string, backup: string): Promise<string>;
  create_account_export(passphrase: string): Promise<string>;

  /** The login signature, 128 hex digits. `ts` is the time of the challenge in milliseconds. */
  sign_auth(challenge: string, gatewayDid: string, ts: number): string;
  /** The signature under a change of a group, 128 hex digits. `isCommitOf` checks it. */
  sign_commit(text: string): string;
};

/** How often closed sessions are looked through for those that have expired. */
const SWEEP_MS = 3_600_000;
/** Anybody may send a key for a group that nobody has heard of. */
const MAX_GROUPS_OF_ONE_SENDER = 200;

const idOf = (text?: string): Bytes | undefined => (text ? bytes(16).read(text) : undefined);

export type CryptoEngineDeps = { random: RandomBytes; now(): number };

export function createCryptoEngine({ random, now }: CryptoEngineDeps): CryptoEngine {
  let loaded: Account | null = null;
  let peerKeys: PeerKeys = new Map();
  const records = createStateRecords();
  /** What the outside has of the two. */
  let stored: { account: Account | null; peerKeys: PeerKeys } = { account: null, peerKeys };

  function account(): Account {
    if (!loaded) throw new CryptoError('crypto engine missing');
    return loaded;
  }
  const me = () => account().identity;

  function become(next: Account): string {
    // Sessions and group keys belong to the identity that made them.
    if (loaded && loaded.identity.did !== next.identity.did) records.load(joinRecords([]));
    loaded = next;
    return describeAccount(next);
  }
  const becomeSeed = (seed: Bytes, nickname: string) =>
    become({ identity: identityFromSeed(seed), nickname, createdAt: now(), prekeys: null });

  function prekeys(): Prekeys {
    return account().prekeys ?? setPrekeys(createPrekeys(random, now()));
  }
  function setPrekeys(next: Prekeys): Prekeys {
    // Whatever is new here gets stored.
    if (next !== account().prekeys) loaded = { ...account(), prekeys: next };
    return next;
  }

  const peerOf = (did: Did): Peer => records.get('peer', did) ?? stranger;
  function notePeer(did: Did, key: Bytes) {
    if (!peerKeys.has(did)) peerKeys = new Map(peerKeys).set(did, key);
  }

  let sweptAt = 0;
  function sweep() {
    sweptAt = now();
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

  return guarded<CryptoEngine>({
    generate_identity: (nickname) => becomeSeed(random(32), nickname),
    import_private_key: (key, nickname) => becomeSeed(seedFromText(key), nickname),
    load_identity(secretExport) {
      const described = become(readAccount(secretExport));
      stored = { ...stored, account: loaded };
      return described;
    },
    set_nickname: (nickname) => become({ ...account(), nickname }),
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
      if (Math.abs(now() - sweptAt) >= SWEEP_MS) sweep();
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
      for (const [key] of ofSender.slice(0, -MAX_GROUPS_OF_ONE_SENDER)) records.set('member', key, null);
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

/** Puts stored records together into the text that `import_sessions` takes. */
export const join_sessions = (records: Readonly<Record<string, string>>): string =>
  joinRecords(Object.entries(records));

/** Gives the secret export that `load_identity` takes. */
export const { open_account_export, generate_backup_passphrase } = guarded({
  open_account_export: openAccountExport,
  generate_backup_passphrase: generatePassphrase,
});
