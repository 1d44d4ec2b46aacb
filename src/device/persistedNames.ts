/**
 * Every name under which this app stores data on the device, with the source folder that uses the data, and with what happens to the data
 * when the user signs out. Signing out deletes data by this table, so data under a name that is missing here would stay on the device.
 * 'clear' data is deleted. The encrypted vault and the settings of the device are kept. 'keep for them' data is kept for the next sign-in
 * of the same account, and deleted before another account is stored here. 'tell and clear' data contains changes that other people have not
 * received yet: before it is deleted, the user is told what would be lost (`shell/unheard`).
 */
type Row = readonly [owner: string, atSignOut: 'clear' | 'tell and clear' | 'keep' | 'keep for them'];

/** Marks names under which only older builds of the app have stored data. Signing out still deletes that data. */
const OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA = ['nobody', 'clear'] as const;

/** The keys under which the app stores data in local storage. */
export const LOCAL_STORAGE_KEYS = {
  halvex_locale_v1: ['device: interface language', 'keep'],
  hv_theme_mode: ['device: light or dark', 'keep'],
  halvex_custom_gateway_origin_v1: ['foundation: the gateway the user chose', 'keep'],
  halvex_sibling_gateways_v1: [
    'foundation: gateways that serve the same people, and which one has the connection',
    'keep',
  ],
  halvex_clock_correction_v1: ['foundation: how wrong the device’s clock is', 'keep'],
  halvex_last_call_row_v1: ['calls: a row that has yet to be stored in its thread', 'clear'],
  halvex_meeting_farewell_v1: ['calls: that the user has left a meeting, which its group has yet to hear', 'clear'],
  halvex_daemon_tokens_v2: ['foundation: tokens for the gateway’s HTTPS interface', 'clear'],
  halvex_daemon_tokens_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_keep_alive_enabled_v1: ['device: the phone’s background service is wanted', 'keep'],
  halvex_phantom_ack_kills_v1: ['device: stops of the background service that the user knows of', 'keep'],
  halvex_presence_v1: ['device: who may see that I am online', 'keep for them'],
  halvex_vault_v2: ['vault: the account, encrypted', 'keep'],
  halvex_vault_pin_bridge_v1: ['vault: the vault password under the PIN', 'clear'],
  halvex_vault_contacts_due_v1: ['vault: people of the gateway’s copy are still to be fetched', 'clear'],
  halvex_native_bio_sealed_v1: ['vault: the phone’s key store holds the vault password', 'clear'],
  halvex_vault_bio_bridge_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_device_secret_seed_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_persistent_session_v2: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  quor_vault_persistent_session_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_app_lock_v1: ['device: the PIN of the app lock', 'clear'],
  halvex_app_lock_attempts_v1: ['vault: app lock', 'clear'],
  halvex_app_lock_until_v1: ['vault: app lock', 'clear'],
  halvex_app_unlock_until_v1: ['vault: app lock', 'clear'],
  halvex_biometric_enabled_v1: ['vault: biometric unlock', 'clear'],
  quor_payment_pin_hash_v1: ['vault: payment PIN', 'clear'],
  quor_payment_pin_salt_v1: ['vault: payment PIN', 'clear'],
  quor_payment_attempts_v1: ['vault: payment PIN', 'clear'],
  quor_payment_lock_until_v1: ['vault: payment PIN', 'clear'],
  quor_payment_bio_cred_id_v1: ['vault: biometric credential', 'clear'],
  quor_payment_bio_pubkey_v1: ['vault: biometric credential', 'clear'],
  quor_payment_bio_enabled_v1: ['vault: biometric credential', 'clear'],
  halvex_known_gateways_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_gateway_device_v1: ['gateway: names this browser to its gateway', 'clear'],
  halvex_profile_v1: ['messaging: own nickname and avatar', 'clear'],
  halvex_pending_profile_avatar_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_peer_bundles_v2: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_peer_bundles_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_delivery_dedup_v2: ['messaging: deliveries seen', 'clear'],
  halvex_other_device_v1: ['messaging: another device of the account', 'clear'],
  halvex_discreet_moment_v1: ['messaging: when strangers are answered whose user hides', 'clear'],
  halvex_published_keys_v1: ['messaging: the keys that this device published, as hashes', 'keep for them'],
  halvex_last_receipt_v1: ['messaging: newest receipt sent per thread', 'clear'],
  halvex_deleted_messages_v1: ['messaging: messages that were deleted last', 'clear'],
  halvex_due_receipts_v1: ['messaging: receipts that the gateway does not have yet', 'clear'],
  halvex_friend_reqs_v1: ['messaging: friend requests', 'tell and clear'],
  halvex_friend_grace_v1: ['messaging: latest friend exchanges', 'clear'],
  halvex_blocked_v1: ['messaging: blocklist', 'clear'],
  halvex_quorid_registry_v1: ['messaging: known handles', 'clear'],
  halvex_taken_handle_v1: ['messaging: the user’s handle, which somebody else had first', 'clear'],
  halvex_search_history_v1: ['messaging: search history', 'clear'],
  quor_red_packets_v1: ['thread: red packets seen', 'clear'],
  halvex_pending_device_transfer: ['foundation: who has heard that the account came to this device', 'clear'],
  halvex_departure_v1: ['foundation: whether the account is leaving for another device', 'clear'],
  halvex_onboarding_done: ['device: onboarding was seen', 'keep'],
  halvex_chat_font_v1: ['device: size of chat text', 'keep'],
  halvex_chat_wallpaper_v1: ['device: background of chats', 'keep'],
  halvex_msg_sound_v1: ['device: message sound', 'keep'],
  hv_dismissed_update_version: ['install: the newest build that the user does not want yet', 'keep'],
  halvex_hide_pwa_banner_v2: ['install: the hint about the home screen was closed', 'keep'],
  halvex_backup_nudge_dismissed_at: ['accounts: when the user was last reminded of a backup', 'clear'],
  halvex_cloud_backup_meta_v1: ['accounts: the last cloud backup, and of which account it is', 'keep for them'],
  halvex_paired_devices_v1: ['accounts: logged-in devices', 'clear'],
  halvex_current_device_id_v1: ['accounts: this device', 'keep'],
  halvex_current_device_v1: ['accounts: this device', 'keep for them'],
  halvex_device_roster_v1: ['accounts: devices, one record per account', 'keep for them'],
  halvex_revocation_tombstones_v1: ['accounts: removed devices', 'keep for them'],
  halvex_audit_events_v1: ['foundation: security events of the account on this device', 'keep for them'],
  halvex_phantom_ui_dismiss_kills_v1: ['settings: stops of the background service that the user has read of', 'keep'],
  halvex_screen_protection_enabled_v1: ['device: screen protection', 'keep'],
  halvex_geek_mode: ['device: the Me tab shows what is there for developers', 'keep'],
  halvex_notification_privacy_mode_v1: ['device: what notifications show', 'keep'],
  halvex_push_enabled_v1: ['notifications: this browser is woken by pushes', 'keep'],
  halvex_push_refused_v1: ['notifications: the gateway has not taken what wakes this browser', 'keep'],
  halvex_push_prompt_done: ['notifications: the user was asked', 'keep'],
  halvex_native_push_enabled_v1: ['notifications: on in the phone', 'keep'],
  halvex_native_push_user_disabled_v1: ['notifications: the user switched them off', 'keep'],
  halvex_native_push_token_v1: ['notifications: by which Google’s service finds the phone', 'keep'],
  halvex_gemini_api_key: ['assistant: key of a cloud service, readable until it is sealed', 'clear'],
  halvex_admin_secret_token_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_moments_posts_v1: ['moments: posts, with what was said under them', 'clear'],
  halvex_moments_notices_v1: ['moments: what friends did', 'clear'],
  halvex_moments_profile_v1: ['moments: cover and signature', 'clear'],
  halvex_moments_asked_v1: ['moments: when friends who were away were last asked for their posts', 'clear'],
  halvex_moments_deleted_v1: ['moments: what was deleted last, by ids', 'clear'],
  halvex_moments_draft_v1: ['moments: a post that was begun', 'clear'],
  halvex_moments_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_scheduled_messages_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_channels_v1: ['moments: broadcast channels', 'clear'],
  halvex_companion_pairing_auth: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_active_roaming_bundle: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  'halvex-sw-contacts-v1': OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
} as const satisfies Record<string, Row>;

/** Signing out also deletes every key in local storage that begins with one of these prefixes. */
export const LOCAL_STORAGE_PREFIXES_CLEARED_AT_SIGN_OUT = ['halvex_daemon_tokens_'] as const;
/** Signing out keeps every key in local storage that begins with one of these prefixes, for the next sign-in of the same account. */
export const LOCAL_STORAGE_PREFIXES_KEPT_FOR_SAME_ACCOUNT = ['halvex_device_roster_v1_'] as const;

/** Keys in session storage. Each tab has its own session storage. */
export const SESSION_STORAGE_KEYS = {
  halvex_boot_reload_v1: ['foundation: reloaded once after a failed start', 'keep'],
  halvex_app_unlock_v1: ['vault: app lock was opened', 'clear'],
  halvex_meeting_banners_v1: ['calls: running meetings, so that a reload finds the way back', 'clear'],
  halvex_unlocked_session_v2: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
} as const satisfies Record<string, Row>;

/** The names of all IndexedDB databases of this app. */
export const INDEXED_DB_DATABASES = {
  'halvex-app-v1': ['device: the key-value store below', 'clear'],
  'halvex-crypto-v2': ['crypto: identity, peers and sessions, encrypted', 'clear'],
  'halvex-fts-index-v1': OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  'halvex-sw-contacts-v1': ['device: names and language for notifications', 'clear'],
  'halvex-sw-inbox-v1': ['sw: messages that arrived by push', 'clear'],
  'halvex-p2p-files-v1': ['messaging: files that come from other devices, with their keys', 'clear'],
  'keyval-store': OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
} as const satisfies Record<string, Row>;

/**
 * Keys of the records in the key-value store. Some kinds of data also have one record for each thread or contact: its key is the one listed
 * here, followed by a suffix.
 */
export const KEY_VALUE_STORE_KEYS = {
  halvex_ballast_v1: ['device: room for the day when the disk is full', 'clear'],
  halvex_history_v1: ['messaging: conversations, one record per thread', 'clear'],
  halvex_thread_ends_v1: ['messaging: what the list of chats shows of each thread, one record per thread', 'clear'],
  halvex_gone_names_v1: ['messaging: ids of what was unsent or has disappeared, one record per thread', 'clear'],
  halvex_contacts_v1: ['messaging: contacts', 'clear'],
  halvex_verified_v1: ['messaging: confirmed safety numbers', 'clear'],
  halvex_unread_v1: OWNER_AND_SIGN_OUT_RULE_OF_OBSOLETE_DATA,
  halvex_drafts_v1: ['messaging: drafts', 'clear'],
  halvex_auto_reset_v1: ['messaging: automatic session resets', 'clear'],
  halvex_backup_meta_v1: ['messaging: last backup', 'clear'],
  halvex_cloud_backup_mark_v1: ['accounts: the cloud backup that these chats made or took in last', 'clear'],
  halvex_msg_outbox_v1: ['messaging: messages that wait to be sent', 'tell and clear'],
  halvex_scheduled_messages_v1: ['messaging: texts that are sent at a chosen time', 'tell and clear'],
  halvex_media_outbox_v1: [
    'messaging: files that wait to be sent, and one record with the bytes of each',
    'tell and clear',
  ],
  halvex_media_cache_v1: ['messaging: what lies in the directory below, and small files where there is none', 'clear'],
  halvex_pending_profile_avatar_v1: ['messaging: profile photo that waits for its upload', 'tell and clear'],
  halvex_sk_outbox_v1: ['groups: who has which own key, and the former ones, sealed', 'clear'],
  halvex_group_letters_v1: ['groups: invitations and requests that wait to be sent', 'tell and clear'],
  halvex_group_sk_retry_v1: ['groups: messages that wait for their key, one record per group', 'clear'],
  halvex_groups_v1: ['groups: what their logs say', 'tell and clear'],
  halvex_moments_outbox_v1: ['moments: what friends have yet to hear of', 'tell and clear'],
  halvex_moments_sent_v1: ['moments: who was sent which post of the user’s, one record per post', 'clear'],
  halvex_moments_draft_photos_v1: ['moments: the photos of a post that was begun', 'clear'],
  halvex_assistant_key_v1: ['assistant: key of a cloud service, sealed', 'clear'],
} as const satisfies Record<string, Row>;

/** Folders that the app creates in the browser's private file system. */
export const APP_FOLDERS_IN_BROWSER_FILE_SYSTEM = {
  'media-cache': ['messaging: pictures, recordings and files that were shown or sent', 'clear'],
} as const satisfies Record<string, Row>;

export type LocalKey = keyof typeof LOCAL_STORAGE_KEYS;
export type SessionKey = keyof typeof SESSION_STORAGE_KEYS;
export type DatabaseName = keyof typeof INDEXED_DB_DATABASES;
export type KvKey = keyof typeof KEY_VALUE_STORE_KEYS;
export type DirectoryName = keyof typeof APP_FOLDERS_IN_BROWSER_FILE_SYSTEM;

type ToldIn<T extends Record<string, Row>> = { [K in keyof T]: T[K][1] extends 'tell and clear' ? K : never }[keyof T];
/** Keys of the key-value store whose records may contain changes that have not reached the gateway yet. */
export type WaitingKvKey = ToldIn<typeof KEY_VALUE_STORE_KEYS>;
export type WaitingKey = WaitingKvKey | ToldIn<typeof LOCAL_STORAGE_KEYS>;

const namesIn = <K extends string>(table: Record<K, Row>, ...marks: Row[1][]): K[] =>
  (Object.keys(table) as K[]).filter((name) => marks.includes(table[name][1]));
const clearedIn = <K extends string>(table: Record<K, Row>) => namesIn(table, 'clear', 'tell and clear');

export const SIGN_OUT_LOCAL_KEYS: readonly LocalKey[] = clearedIn(LOCAL_STORAGE_KEYS);
export const SIGN_OUT_SESSION_KEYS: readonly SessionKey[] = clearedIn(SESSION_STORAGE_KEYS);
export const SIGN_OUT_DATABASES: readonly DatabaseName[] = clearedIn(INDEXED_DB_DATABASES);
export const SIGN_OUT_DIRECTORIES: readonly DirectoryName[] = clearedIn(APP_FOLDERS_IN_BROWSER_FILE_SYSTEM);
/** Keys in local storage that signing out keeps for the next sign-in of the same account. */
export const LOCAL_STORAGE_KEYS_KEPT_FOR_SAME_ACCOUNT: readonly LocalKey[] = namesIn(
  LOCAL_STORAGE_KEYS,
  'keep for them',
);
