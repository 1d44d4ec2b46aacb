/** Shows channels in the list of contacts. The fields that only channels have are stored by `ChannelStore`, not with the contacts. */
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

/**
 * Adds the fields that only channels have. They are not stored with the contacts, so a contact list that was just loaded, or that comes
 * from another tab or device, lacks them.
 */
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

/**
 * Shows each channel in the contact list, also if another tab has created it, and deletes a channel when its entry in this list is deleted.
 * Returns the function that stops this.
 */
export function followChannels({ store }: App): () => void {
  let last: readonly Contact[] | null = null;
  let shown: readonly Did[] = [];

  function follow() {
    if (store.get().contacts === last) return;
    last = withChannelFields(store.get().contacts, store.get().myIdentity?.did ?? '');
    const before = shown;
    shown = channelsIn(last);
    // A channel is opened from its entry in the contact list. When the user deletes this entry, delete the channel, too.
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
