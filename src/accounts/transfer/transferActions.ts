/**
 * The actions of the transfer settings: show the account's recovery phrase or key, move the account to another device, and open another
 * account on this one. Wrong input is refused before anything on the device changes.
 */
import { Haptics } from '../../device/haptics';
import type { Services, Store } from '../../foundation/app';
import { didShortCode, sameDid } from '../../foundation/did';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { markPendingDeviceTransfer } from '../../foundation/pendingDeviceTransfer';
import type { Did } from '../../foundation/records';
import { saveFile } from '../../foundation/saveFile';
import type { TextKey } from '../../foundation/texts/catalogs';
import { type TextParams, translate } from '../../foundation/translate';
import { countMessages } from '../../messaging/stored/backupStore';
import { parsePayload } from '../../vault/AccountMigration';
import type { ArrivingAccount } from '../../vault/installAccount';
import { buildMigrationCode, type CarriedContact, type ParsedMigration } from '../../vault/migrationLink';
import { isTooShort } from '../../vault/passwordBox';
import { noteArchive, sealHistory } from '../backup/backupFile';
import { letDraw } from '../backup/letDraw';
import { replacementWarning } from '../replacementWarning';
import { resolveQuorId } from '../resolveQuorId';
import { DEVICE_PACK_KIND, DEVICE_PACK_VERSION, type DevicePack, devicePackName } from './DevicePackFormat';
import { type AccountInstallMode, finishAccountInstall } from './finishAccountInstall';
import { askAccountPassword, describeAccount, revealSecret } from './movingAccount';
import { openPack, readTransferFile, type SealedPack } from './openFile';

export type ScannedPayload = {
  mnemonic?: string;
  key?: string;
  quorId?: string;
  nickname?: string;
  contacts?: CarriedContact[];
};

/**
 * What the user is told after an action of the transfer settings: that it succeeded (`notice`), or an error. Neither if the user cancelled.
 */
export type Answer = { notice?: string; error?: string };

/** How long the user can read the notice that the account is now on this device, before the page reloads. */
const ACCOUNT_IMPORTED_NOTICE_BEFORE_RELOAD_MS = 1_200;

const toScanned = ({ legacyKeyHex, ...account }: ParsedMigration): ScannedPayload => ({
  ...account,
  key: legacyKeyHex,
});

export async function parseMigrationText(text: string): Promise<ScannedPayload | null> {
  const account = await parsePayload(text);
  return account && toScanned(account);
}

type Deps = { store: Store; services: Services; save?: typeof saveFile; reload?(): void };

export function createTransferActions({ store, services, save = saveFile, reload = () => location.reload() }: Deps) {
  const { accountVault, accountMigration, installAccount, overlays } = services;
  const refuse = (key: TextKey): Answer => ({ error: translate(key) });
  const isMine = (did: unknown) => sameDid(store.get().myIdentity?.did, String(did));

  /** Asks before an account is brought to this device. If it replaces another one, says how to sign in to that one again. */
  async function agrees(question: TextKey, arriving?: unknown): Promise<boolean> {
    const here = accountVault.accountInVault();
    const text = here && !isMine(arriving) ? await replacementWarning(here, services) : undefined;
    return overlays.confirm({ title: translate(question), text });
  }

  /**
   * Stores an account on this device and reloads the page. Returns null if the user decides to keep the present account. Throws if storing
   * fails.
   */
  async function install(account: ArrivingAccount, mode: AccountInstallMode, said: TextKey, params?: TextParams) {
    const installed = await installAccount({ isAgreed: true, ...account }).catch((error) => {
      // A part of the account is already stored. The next start of the app stores the rest.
      if (accountVault.hasRemnants()) reload();
      throw error;
    });
    if (!installed) return null;
    Haptics.medium();
    const isOwn = mode === 'account_only' && installed.sameDid;
    if (isOwn) markPendingDeviceTransfer();
    const notice = translate(installed.lacksHistory ? 'gate.lacksHistory' : said, {
      code: didShortCode(installed.did),
      ...params,
    });
    // Show the notice as a toast: the transfer settings have disappeared together with the former account.
    services.toast(notice, ACCOUNT_IMPORTED_NOTICE_BEFORE_RELOAD_MS);
    await new Promise((read) => setTimeout(read, ACCOUNT_IMPORTED_NOTICE_BEFORE_RELOAD_MS));
    await finishAccountInstall(services, { mode: isOwn ? 'privkey_same_device' : mode }, reload);
    return notice;
  }

  async function takePack(passphrase: string, pack: SealedPack): Promise<Answer> {
    if (!(await agrees('account.confirmImportSocial', pack.did))) return {};
    const { did, secret, nickname, history } = await openPack(services.session!.crypto, passphrase, pack);
    const password = await passwordFor(did);
    if (password === null) return {};
    const quorId = history.account.quorId ?? (await resolveQuorId(secret, services))?.quorId;
    const hasMessages = countMessages(history.conversations) > 0;
    const notice = await install(
      {
        secret,
        quorId,
        nickname,
        password,
        history,
        // The user agreed to the import before the file was decrypted. But if the file only claimed to contain the open account and
        // contains another one, they have not yet agreed to replace the open account.
        isAgreed: isMine(did) || !isMine(pack.did),
      },
      'device_pack',
      hasMessages ? 'account.restoredSocialWithHistory' : 'account.restoredSocial',
    );
    return notice ? { notice } : {};
  }

  /**
   * Asks for the password of the arriving account. Undefined if that account is already open on this device, because it then keeps its
   * password.
   */
  const passwordFor = async (did: Did) =>
    isMine(did) && accountVault.hasVault() ? undefined : askAccountPassword(services);

  /** Opens an account on this device from a file that only contains its key. */
  async function takeKey(passphrase: string, file: unknown): Promise<Answer> {
    if (!(await agrees('account.confirmImport'))) return {};
    const { seedHex, nickname, did } = await services.session!.crypto.openAccountExport(passphrase, file);
    const password = await passwordFor(did);
    if (password === null) return {};
    const found = await resolveQuorId(seedHex, services);
    const account = { secret: seedHex, quorId: found?.quorId, nickname, password };
    const notice = await install(account, 'account_only', 'account.restored');
    return notice ? { notice } : {};
  }

  return {
    /** Returns the recovery phrase, or the private key if the account has none. */
    async reveal(password: string): Promise<{ secret: string } | { error: string }> {
      try {
        return { secret: await revealSecret(services, password) };
      } catch (error) {
        return { error: errorMessageFor(error, 'vault.unlockIncorrectPwd') };
      }
    },

    /** Creates the link for the account's QR code, and counts the friends that fitted into it. */
    async makeCode(secret: string, passphrase: string) {
      const { myQuorId: quorId, myIdentity } = store.get();
      const contacts = await services.historyStore.loadContacts();
      const nickname = myIdentity?.nickname;
      return buildMigrationCode({ mnemonic: secret, quorId, nickname, contacts, passphrase: passphrase.trim() });
    },

    /** Decrypts a scanned QR code. Returns null if the password is wrong or the code is damaged. */
    openCode: (link: string, passphrase: string): Promise<ScannedPayload | null> =>
      accountMigration.decryptMigrationPayload(link, passphrase).then(toScanned, () => null),

    async importSecret(
      text: string,
      scanned: Pick<ScannedPayload, 'quorId' | 'nickname' | 'contacts'>,
      password: string,
    ): Promise<Answer> {
      const typed = await parseMigrationText(text);
      const secret = typed?.mnemonic ?? typed?.key;
      const { readSecret } = await import('../../vault/readSecret');
      const keys = await readSecret(secret ?? '');
      if (!typed || !secret || !keys) return refuse('account.badPrivkey');
      if (isTooShort(password)) return refuse('account.vaultPasswordMin6');
      if (!(await agrees('account.confirmImportPrivkey', keys.did))) return {};
      try {
        const known = scanned.quorId ?? typed.quorId;
        const found = known ? { quorId: known, nickname: '' } : await resolveQuorId(secret, services);
        const nickname = scanned.nickname || typed.nickname || found?.nickname;
        const contacts = scanned.contacts ?? typed.contacts;
        const account = { secret, quorId: found?.quorId, nickname, password: password.trim(), contacts };
        const notice = await install(account, 'account_only', 'account.privkeyRestored');
        return notice ? { notice } : {};
      } catch (error) {
        return { error: errorMessageFor(error, 'account.badPrivkey') };
      }
    },

    /**
     * Saves the account as an encrypted file, by which the user can move it to another device. `secret`, the recovery phrase or private key,
     * becomes part of the file.
     */
    async writeFile(passphrase: string, { secret, includeHistory }: { secret: string; includeHistory: boolean }) {
      const { session } = services;
      const { myIdentity: me } = store.get();
      // The app is still starting, and cannot export anything yet.
      if (!session || !me) return refuse('account.exportFail');
      try {
        const account = await session.crypto.createAccountExport(passphrase);
        const history = await sealHistory({ store, services }, passphrase, {
          includeVerified: true,
          fromDeviceTransfer: true,
          includeConversations: includeHistory,
          account: await describeAccount({ store, services }, secret),
        });
        const pack: DevicePack = {
          kind: DEVICE_PACK_KIND,
          version: DEVICE_PACK_VERSION,
          did: me.did,
          nickname: me.nickname,
          created_at: Date.now(),
          account,
          history,
        };
        await letDraw();
        const content = new Blob([JSON.stringify(pack, null, 2)]);
        if (!(await save(devicePackName(me.did, includeHistory), 'application/json', content)))
          return { notice: translate('account.notSaved') };
        Haptics.medium();
        if (includeHistory) await noteArchive();
        const kept = includeHistory ? 'account.exportedSocialWithHistory' : 'account.exportedSocialNoHistory';
        return {
          notice: translate('account.exportedSocial', { code: didShortCode(me.did), history: translate(kept) }),
        };
      } catch (error) {
        return { error: errorMessageFor(error, 'account.exportFail') };
      }
    },

    async readFile(file: Blob, passphrase: string): Promise<Answer> {
      // The app is still starting, and cannot import anything yet.
      if (!services.session) return refuse('account.importFail');
      try {
        return await readTransferFile(file, passphrase, {
          pack: (pack) => takePack(passphrase, pack),
          key: (accountExport) => takeKey(passphrase, accountExport),
        });
      } catch (error) {
        return { error: errorMessageFor(error, 'account.importFail') };
      }
    },
  };
}
