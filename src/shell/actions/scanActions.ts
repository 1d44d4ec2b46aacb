/** Decides what a scanned text is for: moving an account to this device, adding a friend, joining a group, or copying it. */
import { isPairingUri } from '../../accounts/isPairingUri';
import { resolveQuorId } from '../../accounts/resolveQuorId';
import { copyText } from '../../device/copyText';
import { Haptics } from '../../device/haptics';
import type { Services, Store } from '../../foundation/app';
import { parseContactInput } from '../../foundation/contactInput';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did } from '../../foundation/records';
import { leaveSheets, openSheet } from '../../foundation/sheets';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { isTooShort } from '../../vault/passwordBox';

const RELOAD_PAGE_AFTER_ACCOUNT_IMPORT_MS = 600;

type Deps = {
  store: Store;
  services: Pick<
    Services,
    'accountMigration' | 'accountVault' | 'friendActions' | 'groupActions' | 'overlays' | 'quorIdService' | 'toast'
  >;
  copy?(text: string): Promise<void>;
  reload?(): void;
};

export function createScanActions({ store, services, copy = copyText, reload = () => location.reload() }: Deps) {
  const say = (key: TextKey) => services.toast(translate(key));

  /** Asks for a password. If it is too short, tells the user and returns null. */
  async function askPassword(key: TextKey, tooShort: TextKey): Promise<string | null> {
    const password = (await services.overlays.prompt({ title: translate(key), masked: true }))?.trim() ?? '';
    if (!isTooShort(password)) return password;
    say(tooShort);
    return null;
  }

  /**
   * If the scanned text contains an account, moves that account to this device after asking the user. Returns true for every such text,
   * even if the user cancelled or moving the account failed.
   */
  async function migrateAccount(text: string): Promise<boolean> {
    const { accountMigration, accountVault, overlays, toast } = services;
    const isEncrypted = accountMigration.isEncryptedPayload(text);
    if (!isEncrypted && !(await accountMigration.isMigrationPayload(text))) return false;

    let payload = isEncrypted ? null : await accountMigration.parsePayload(text);
    if (isEncrypted) {
      const passphrase = await askPassword('account.inputMigratePassphrase', 'account.passphraseMin6');
      if (!passphrase) return true;
      payload = await accountMigration.decryptMigrationPayload(text, passphrase).catch(() => null);
      if (!payload) say('account.badPassphrase');
      if (!payload) return true;
    }
    if (!payload?.mnemonic && !payload?.legacyKeyHex) return false;

    const name = payload.nickname || payload.quorId;
    const isWanted = await overlays.confirm({ title: translate('account.confirmMigrateScan'), text: name });
    const vaultPassphrase = isWanted && (await askPassword('vault.movingPassword', 'vault.pwdTooShort'));
    if (!vaultPassphrase) return true;
    if (!payload.quorId) {
      const secret = payload.mnemonic ?? payload.legacyKeyHex ?? '';
      const found = await resolveQuorId(secret, services).catch(() => 'unanswered' as const);
      if (!found || found === 'unanswered') say(found ? 'gate.handleUnknown' : 'account.badPrivkey');
      if (!found || found === 'unanswered') return true;
      payload = { ...payload, quorId: found.quorId, nickname: payload.nickname ?? found.nickname };
    }
    Haptics.medium();
    say('account.migratingNotice');
    try {
      if (!(await accountMigration.applyMigration({ payload, vaultPassphrase }))) return true;
      say('account.migrateSuccess');
      setTimeout(reload, RELOAD_PAGE_AFTER_ACCOUNT_IMPORT_MS);
    } catch (error) {
      console.error('Face-to-face migration failed:', error);
      // If a part of the new account is stored already, reload the page: the next start of the app stores the rest.
      if (accountVault.hasRemnants()) reload();
      else toast(errorMessageFor(error, 'account.importFail'));
    }
    return true;
  }

  /** Finds the person whose handle or link was scanned. Any word may be a handle, so it only counts if the directory knows it. */
  async function findPerson(text: string): Promise<{ did: Did; name?: string } | 'unanswered' | null> {
    const parsed = parseContactInput(text);
    const { myIdentity: me, myQuorId } = store.get();
    if (!parsed || parsed.isGroup || !me) return null;
    const { quorIdService } = services;
    if (parsed.did)
      return { did: parsed.did, name: (await quorIdService.lookupQuorIdByDidRemote(parsed.did))?.nickname };
    const found = await quorIdService.findUserRemote(parsed.quorId ?? '', me.did, myQuorId);
    if (found.found) return { did: found.did, name: found.nickname };
    return found.reason === 'unanswered' && text.startsWith('@') ? found.reason : null;
  }

  return {
    async handleQrScanResult(scanned: string): Promise<void> {
      const text = scanned.trim();
      // The pairing code of an old device contains a secret, so it must not be looked up in the directory like other texts.
      if (isPairingUri(text)) return openSheet(store, 'faceToFace', { scanned: text });
      if (!text || (await migrateAccount(text))) return;
      if (parseContactInput(text)?.isGroup && (await services.groupActions.joinGroupFromUrlOrInput(text))) return;
      const person = await findPerson(text);
      if (person === 'unanswered') return say('addFriend.unanswered');
      if (person) {
        // Hide open sheets, because they would cover what opens next: the chat with this person, or the list of friend requests.
        leaveSheets(store);
        return services.friendActions.sendFriendRequest(person.did, person.name);
      }
      await copy(text).then(
        () => say('scanner.copySuccess'),
        // Copying failed. Show the text, because the user may not be able to scan the code again.
        () => void services.overlays.confirm({ title: translate('scanner.copyFail'), text }),
      );
    },
  };
}
