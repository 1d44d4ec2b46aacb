import type { Services, Store } from '../foundation/app';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { translate } from '../foundation/translate';
import { isConnected } from '../messaging/session';
import { changeNickname } from './changeNickname';

type Deps = {
  store: Store;
  services: Parameters<typeof changeNickname>[0]['services'] & Pick<Services, 'profilePhoto' | 'toast'>;
};

/** Saves the nickname and photo of a new user. If the photo cannot be read, the nickname is saved all the same and this throws. */
export async function handleCompleteProfile({ store, services }: Deps, nickname: string, photo?: File): Promise<void> {
  if (!nickname.trim()) throw new ErrorForUser('onboarding.profileNickRequired');
  await changeNickname({ store, services }, nickname);
  if (photo) await services.profilePhoto.choose(photo);
  if (photo && !isConnected(store.get(), services.session))
    services.toast(translate('onboarding.profileAvatarPending'));
}
