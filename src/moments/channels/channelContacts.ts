/** Channels stand among the contacts. What makes one a channel is kept with it here, and not with the list. */
import type { App } from '../../foundation/app';
import { isChannelDid, sameDid } from '../../foundation/did';
import type { Contact, Did } from '../../foundation/records';
import { CHANNELS_KEY, type ChannelRecord, ChannelStore } from './ChannelStore';

export const channelContact = (channel: ChannelRecord): Contact => ({
  did: channel.id,
  name: channel.name,
  avatarEmoji: channel.avatarEmoji,
  ...channelFields(channel),
});

const channelFields = ({ creatorDid, admins, subscriberCount }: ChannelRecord) => ({
  isChannel: true,
  channelCreatorDid: creatorDid,
  channelAdmins: admins,
  subscriberCount,
});

/** A channel of which only the row came along, from another device perhaps, is the user's own all the same. */
function withChannelFields(contacts: readonly Contact[], me: Did): readonly Contact[] {
  const isBare = ({ did, isChannel }: Contact) => !isChannel && isChannelDid(did);
  if (!contacts.some(isBare)) return contacts;
  const channels = ChannelStore.loadChannels();
  return contacts.map((contact) => {
    if (!isBare(contact)) return contact;
    const channel = channels.find(({ id }) => sameDid(id, contact.did));
    return {
      ...contact,
      ...(channel ? channelFields(channel) : { isChannel: true, channelCreatorDid: me, subscriberCount: 1 }),
    };
  });
}

function withNewChannels(contacts: readonly Contact[]): readonly Contact[] {
  const missing = ChannelStore.loadChannels().filter(({ id }) => !contacts.some(({ did }) => sameDid(did, id)));
  return missing.length ? [...missing.map(channelContact), ...contacts] : contacts;
}

const channelsIn = (contacts: readonly Contact[]) => contacts.flatMap(({ did }) => (isChannelDid(did) ? did : []));

/** In every tab, whichever makes a channel or deletes its chat. Returns the undo. */
export function followChannels({ store }: App): () => void {
  let last: readonly Contact[] | null = null;
  let shown: readonly Did[] = [];

  function follow() {
    if (store.get().contacts === last) return;
    last = withChannelFields(store.get().contacts, store.get().myIdentity?.did ?? '');
    const before = shown;
    shown = channelsIn(last);
    // Without its chat a channel is nothing.
    for (const did of before) if (!shown.includes(did)) ChannelStore.removeChannel(did);
    store.set('contacts', last);
  }
  const add = () => store.set('contacts', withNewChannels);
  const onStorage = ({ key }: StorageEvent) => {
    if (key === CHANNELS_KEY) add();
  };
  add();
  follow();
  const stop = store.subscribe(follow);
  addEventListener('storage', onStorage);
  return () => {
    stop();
    removeEventListener('storage', onStorage);
  };
}
