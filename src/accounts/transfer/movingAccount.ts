/** Shared by all ways to move an account: collects its data on the old device, and asks for its password on the new one. */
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

/** Returns the recovery phrase, or the private key if the account has none. Throws if the password is wrong. */
export async function revealSecret(
  { accountVault, session }: Pick<OldDevice['services'], 'accountVault' | 'session'>,
  password: string,
): Promise<string> {
  if (accountVault.hasVault()) return accountVault.revealMnemonic(password);
  if (!session) throw new Error('Not connected');
  return session.crypto.exportPrivateKey();
}

/** Collects the data of the account apart from its chat history, such as its avatar and blocked people. */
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

/** Asks for the password of the arriving account, not of the account that it replaces. Null if the user cancelled. */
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
