import type { Services, Store } from '../foundation/app';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { translate } from '../foundation/translate';
import { isConnected } from '../messaging/session';
import { changeNickname } from './changeNickname';

type Deps = {
  store: Store;
  services: Parameters<typeof changeNickname>[0]['services'] & Pick<Services, 'profilePhoto' | 'toast'>;
};

/** The name and photo that a new user begins with. What cannot be taken fails with a text for the user, who is still there then. */
export async function handleCompleteProfile({ store, services }: Deps, nickname: string, photo?: File): Promise<void> {
  if (!nickname.trim()) throw new ErrorForUser('onboarding.profileNickRequired');
  if (photo) await services.profilePhoto.choose(photo);
  await changeNickname({ store, services }, nickname);
  if (photo && !isConnected(store.get(), services.session))
    services.toast(translate('onboarding.profileAvatarPending'));
}
