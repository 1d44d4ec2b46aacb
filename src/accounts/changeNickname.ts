/** The user's own name: on this device, in the directory, and with the friends. */
import type { Services, Store } from '../foundation/app';
import { readNickname } from '../foundation/nickname';

type Deps = {
  store: Store;
  services: Pick<Services, 'accountVault' | 'profileStore' | 'session' | 'quorIdService' | 'peerSignals'>;
};

/** A blank name changes nothing. */
export async function changeNickname(app: Deps, text: string): Promise<void> {
  const nickname = readNickname(text);
  const { profileStore, peerSignals } = app.services;
  if (!nickname) return;
  profileStore.choose({ nickname });
  await spreadNickname(app, nickname);
  void peerSignals.broadcastProfile();
}

/** Where else it stands, once it is the one that the profile says. */
export async function spreadNickname({ store, services }: Deps, nickname: string): Promise<void> {
  const { accountVault, profileStore, session, quorIdService } = services;
  accountVault.rename(nickname);
  store.set('myIdentity', (identity) => identity && { ...identity, nickname });
  await session?.crypto.setNickname(nickname).catch(() => undefined);

  const { myIdentity, myQuorId } = store.get();
  if (!myIdentity || !myQuorId) return;
  const { avatarEmoji } = profileStore.load();
  quorIdService.registerQuorId(myQuorId, myIdentity.did, nickname, avatarEmoji);
  void quorIdService.publishToGateway(myQuorId, myIdentity.did, nickname, avatarEmoji);
}
