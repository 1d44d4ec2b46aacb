/** What all ways between two devices share: the account as it leaves the old one, and the password that keeps it on the new one. */
import type { Services, Store } from '../../foundation/app';
import type { MovingAccount } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { createAccountPort } from '../../messaging/contacts/accountPort';
import { isTooShort } from '../../vault/passwordBox';
import { isPrivateKey } from '../../vault/secretText';

type OldDevice = {
  store: Store;
  services: Pick<
    Services,
    'accountVault' | 'contactStore' | 'profileStore' | 'quorIdService' | 'session' | 'stateSaver'
  >;
};

/** The words, or the private key of an account without any. Fails for a wrong vault password. */
export async function revealSecret(
  { accountVault, session }: Pick<OldDevice['services'], 'accountVault' | 'session'>,
  password: string,
): Promise<string> {
  if (accountVault.hasVault()) return accountVault.revealMnemonic(password);
  if (!session) throw new Error('Not connected');
  return session.crypto.exportPrivateKey();
}

/** Everything that hangs on the account beside its history. */
export async function describeAccount(app: OldDevice, secret: string): Promise<MovingAccount> {
  const { avatarEmoji, avatarRef } = app.services.profileStore.load();
  const people = await createAccountPort(app).loadPeople();
  return {
    mnemonic: isPrivateKey(secret) ? undefined : secret || undefined,
    quorId: app.store.get().myQuorId,
    avatarEmoji,
    avatarRef,
    blocked: people?.blocked,
    requests: people?.requests,
    self: people?.self,
  };
}

/** The arriving account's own, not that of the account which it replaces. Null when the user gave up. */
export async function askAccountPassword({
  overlays,
  toast,
}: Pick<Services, 'overlays' | 'toast'>): Promise<string | null> {
  for (;;) {
    const typed = await overlays.prompt({ title: translate('vault.movingPassword'), masked: true });
    if (typed === null || !isTooShort(typed)) return typed;
    toast(translate('vault.pwdTooShort'));
  }
}
