/** The user's own name: on this device, in the directory, and with the friends. */
import type { Services, Store } from '../foundation/app';
import { readNickname } from '../foundation/nickname';

type Deps = {
  store: Store;
  services: Pick<Services, 'accountVault' | 'profileStore' | 'session' | 'quorIdService' | 'peerSignals'>;
};

/** A blank name changes nothing. */
export async function changeNickname({ store, services }: Deps, text: string): Promise<void> {
  const nickname = readNickname(text);
  const { accountVault, profileStore, session, quorIdService, peerSignals } = services;
  if (!nickname) return;
  const profile = { ...profileStore.load(), nickname };
  profileStore.save(profile);
  accountVault.rename(nickname);
  store.set('myIdentity', (identity) => identity && { ...identity, nickname });
  await session?.crypto.setNickname(nickname).catch(() => undefined);

  const did = store.get().myIdentity?.did;
  if (!did) return;
  const handle =
    quorIdService.lookupQuorIdByDid(did) ??
    (quorIdService.validate(nickname).ok ? nickname : quorIdService.deriveDefaultQuorId(did));
  quorIdService.registerQuorId(handle, did, nickname, profile.avatarEmoji);
  void quorIdService.publishToGateway(handle, did, nickname, profile.avatarEmoji);
  void peerSignals.broadcastProfile();
}
