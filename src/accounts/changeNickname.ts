/** Changes the user's nickname on this device, in the directory, and for their friends. */
import type { Services, Store } from '../foundation/app';
import { readNickname } from '../foundation/nickname';

type Deps = {
  store: Store;
  services: Pick<Services, 'accountVault' | 'profileStore' | 'session' | 'quorIdService' | 'peerSignals'>;
};

/** Sets the user's nickname and tells friends about it. A blank text is ignored. */
export async function changeNickname(app: Deps, text: string): Promise<void> {
  const nickname = readNickname(text);
  const { profileStore, peerSignals } = app.services;
  if (!nickname) return;
  profileStore.choose({ nickname });
  await spreadNickname(app, nickname);
  void peerSignals.broadcastProfile();
}

/** Copies the nickname from the user's profile to the vault, the crypto worker and the directory. */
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
