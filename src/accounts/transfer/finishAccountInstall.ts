import { deviceSettings } from '../../device/deviceSettings';
import type { Services } from '../../foundation/app';

/** "account_only": no more than the key has come, so that the user is asked for a name. */
export type AccountInstallMode = 'device_pack' | 'account_only' | 'privkey_same_device';

/** Begins anew with the account that has just been installed. */
export async function finishAccountInstall(
  { sessionRunner }: Pick<Services, 'sessionRunner'>,
  { mode }: { mode: AccountInstallMode },
  reload = () => location.reload(),
): Promise<void> {
  // An account may have gone on running: what it has not stored yet would be lost.
  await sessionRunner.stop();
  if (mode === 'account_only') deviceSettings.isWelcomed.reset();
  reload();
}
