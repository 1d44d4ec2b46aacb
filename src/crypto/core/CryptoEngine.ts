/**
 * The crypto core's front door. One engine holds one identity with its prekeys, sessions and group keys, in memory:
 * it stores and sends nothing. Structured values pass as JSON text. A failing operation throws an `Error` whose
 * message is one of `CoreErrors`; it never quotes state, keys or plaintext.
 *
 * Everything is synchronous but the four operations that stretch a passphrase.
 */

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
  /** `bundle` may be empty when there is a session. */
  encrypt(did: string, bundle: string, plaintext: string): string;
  /** A failure leaves everything as it was. */
  decrypt(envelope: string): string;
  reset_session(did: string, bundle: string, reason: string): string;
  /** Twelve groups of five digits, the same on both sides. */
  safety_number(did: string, keyHex: string): string;

  group_sender_distribution(groupId: string): string;
  group_advance_epoch(groupId: string, epoch: number): string;
  group_accept_distribution(distribution: string): void;
  group_encrypt(groupId: string, plaintext: string): string;
  group_decrypt(ciphertext: string): string;

  create_backup(passphrase: string, history: string): Promise<string>;
  open_backup(passphrase: string, backup: string): Promise<string>;
  create_account_export(passphrase: string): Promise<string>;

  /** The login signature, 128 hex digits. `ts` is the time of the challenge in milliseconds. */
  sign_auth(challenge: string, gatewayDid: string, ts: number): string;
};

export type RandomBytes = (length: number) => Uint8Array<ArrayBuffer>;
export type CryptoEngineDeps = { random: RandomBytes; now(): number };

export declare function createCryptoEngine(deps: CryptoEngineDeps): CryptoEngine;

/** Puts stored records together into the text that `import_sessions` takes. */
export declare function join_sessions(records: Readonly<Record<string, string>>): string;

/** Gives the secret export that `load_identity` takes. */
export declare function open_account_export(passphrase: string, accountExport: string): Promise<string>;
export declare function generate_backup_passphrase(random: RandomBytes): string;
