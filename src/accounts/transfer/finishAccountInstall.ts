import { deviceSettings } from '../../device/deviceSettings';
import type { Services } from '../../foundation/app';

/** `account_only`: only the key of the account was imported, so the user has to choose a nickname after the reload. */
export type AccountInstallMode = 'device_pack' | 'account_only' | 'privkey_same_device';

/** Reloads the page to open the account that was just stored on this device. */
export async function finishAccountInstall(
  { sessionRunner }: Pick<Services, 'sessionRunner'>,
  { mode }: { mode: AccountInstallMode },
  reload = () => location.reload(),
): Promise<void> {
  // First stop the services of the open account, because a reload would lose what they have not stored yet.
  await sessionRunner.stop();
  if (mode === 'account_only') deviceSettings.isWelcomed.reset();
  reload();
}
