/** Updates the gateway's copy of the account after each login, and whenever contacts, the profile or other parts of it change. */
import { spreadNickname } from '../../accounts/changeNickname';
import { deviceSettings } from '../../device/deviceSettings';
import type { App } from '../../foundation/app';
import { laterThan } from '../../foundation/clock';
import type { PresenceMode } from '../../foundation/records';
import { watch } from '../../foundation/watch';
import { onWindowEvent } from '../../foundation/windowEvents';

const UPDATE_ACCOUNT_COPY_AT_GATEWAY_DELAY_MS = 1_500;

export function keepAccountCopy({ store, services }: App): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const sync = () => {
    clearTimeout(timer);
    // Only the leading tab updates the account's copy at the gateway. The other tabs tell the leading one what they change.
    if (store.get().isCryptoLeader) void services.accountCopy.sync();
  };
  const soon = () => {
    clearTimeout(timer);
    timer = setTimeout(sync, UPDATE_ACCOUNT_COPY_AT_GATEWAY_DELAY_MS);
  };
  /**
   * Stores the user's new presence setting in the profile, which their other devices receive. If the setting came from one of these
   * devices, the profile has it already, and there is nothing to do.
   */
  const notePresence = (presence: PresenceMode) => {
    const known = services.profileStore.load();
    if (known.presence === presence) return;
    services.profileStore.save({ ...known, presence, presenceAt: laterThan(known.presenceAt) });
    soon();
  };
  const takeName = () => {
    const { nickname } = services.profileStore.load();
    if (nickname) void spreadNickname({ store, services }, nickname);
  };
  const takeHandle = (quorId: string) => {
    const { myIdentity } = store.get();
    if (!myIdentity) return;
    store.set('myQuorId', quorId);
    // Registers the new handle in the directory, together with the unchanged nickname.
    void spreadNickname({ store, services }, myIdentity.nickname);
  };
  const undo = [
    watch(store, (state) => state.contacts, soon),
    watch(store, (state) => state.blockedPeers, soon),
    watch(store, (state) => state.friendReqs, soon),
    watch(store, (state) => state.verifiedPeers, soon),
    watch(store, (state) => state.myIdentity?.nickname, soon),
    watch(store, (state) => state.myAvatarPhoto, soon),
    watch(store, (state) => state.moments.deleted, soon),
    deviceSettings.presenceMode.subscribe(notePresence),
    onWindowEvent('halvex:vault:copy-made', sync),
    onWindowEvent('halvex:profile:arrived', takeName),
    onWindowEvent('halvex:handle:arrived', ({ quorId }) => takeHandle(quorId)),
    onWindowEvent('halvex:daemon-token:saved', sync),
  ];
  return () => {
    clearTimeout(timer);
    for (const stop of undo) stop();
  };
}
