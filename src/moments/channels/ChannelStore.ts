/** The user's channels. They are stored on this device and never sent. */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import { includesDid, normalizeDid, sameDid, toDidSet, withoutDid } from '../../foundation/did';
import { readBoolean, readDid, readFields, readList, readText, readTime, readWhole } from '../../foundation/readers';
import type { Did } from '../../foundation/records';

export type ChannelRecord = {
  /** The channel's DID: "did:quor:channel:", followed by the time of the channel's creation and six random characters. */
  id: Did;
  name: string;
  description: string;
  creatorDid: Did;
  createdAt: number;
  admins: Did[];
  subscribers: Did[];
  isPublic: boolean;
  avatarEmoji: string;
  subscriberCount: number;
  lastBroadcastAt: number;
};

export type NewChannel = Pick<ChannelRecord, 'name' | 'description' | 'creatorDid' | 'isPublic'> & {
  avatarEmoji?: string;
};

export const CHANNELS_KEY = 'halvex_channels_v1';
export const DEFAULT_CHANNEL_ICON = '📢';

const readDids = (value: unknown) => readList(value, Number.POSITIVE_INFINITY, readDid) ?? [];

function readChannel(value: unknown): ChannelRecord | null {
  const fields = readFields(value);
  const id = readDid(fields?.id);
  if (!fields || !id) return null;
  const [subscribers, createdAt] = [readDids(fields.subscribers), readTime(fields.createdAt) ?? 0];
  return {
    id,
    name: readText(fields.name) ?? '',
    description: readText(fields.description) ?? '',
    creatorDid: readDid(fields.creatorDid) ?? '',
    createdAt,
    admins: readDids(fields.admins),
    subscribers,
    isPublic: readBoolean(fields.isPublic) ?? true,
    avatarEmoji: readText(fields.avatarEmoji) || DEFAULT_CHANNEL_ICON,
    subscriberCount: readWhole(fields.subscriberCount) || subscribers.length || 1,
    lastBroadcastAt: readTime(fields.lastBroadcastAt) ?? createdAt,
  };
}

const loadChannels = (): ChannelRecord[] =>
  readList(readLocalJson(CHANNELS_KEY), Number.POSITIVE_INFINITY, readChannel) ?? [];

const saveChannels = (channels: readonly ChannelRecord[]): void => void writeLocalJson(CHANNELS_KEY, channels);

/** Changes the list of a channel's subscribers, which only this device has. Returns null if the channel does not exist. */
function changeSubscribers(id: Did, change: (subscribers: readonly Did[]) => Did[]): ChannelRecord | null {
  const channels = loadChannels();
  const channel = channels.find((one) => one.id === id);
  if (!channel) return null;
  const subscribers = change(channel.subscribers);
  const changed = { ...channel, subscribers, subscriberCount: subscribers.length };
  saveChannels(channels.map((one) => (one === channel ? changed : one)));
  return changed;
}

export const ChannelStore = {
  /** All stored channels, the newest first. */
  loadChannels,
  saveChannels,

  createChannel({ name, description, creatorDid, isPublic, avatarEmoji }: NewChannel): ChannelRecord {
    const createdAt = Date.now();
    const creator = normalizeDid(creatorDid);
    const channel: ChannelRecord = {
      id: `did:quor:channel:${createdAt}_${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`,
      name: name.trim(),
      description: description.trim(),
      creatorDid: creator,
      createdAt,
      admins: [creator],
      subscribers: [creator],
      isPublic,
      avatarEmoji: avatarEmoji || DEFAULT_CHANNEL_ICON,
      subscriberCount: 1,
      lastBroadcastAt: createdAt,
    };
    saveChannels([channel, ...loadChannels()]);
    return channel;
  },

  removeChannel(id: Did): void {
    const channels = loadChannels();
    const left = channels.filter((channel) => !sameDid(channel.id, id));
    if (left.length < channels.length) saveChannels(left);
  },

  subscribe: (id: Did, did: Did): ChannelRecord | null =>
    changeSubscribers(id, (subscribers) => [...toDidSet([...subscribers, did])]),
  unsubscribe: (id: Did, did: Did): ChannelRecord | null =>
    changeSubscribers(id, (subscribers) => withoutDid(subscribers, did)),

  canBroadcast: ({ creatorDid, admins }: ChannelRecord, did: Did): boolean =>
    sameDid(creatorDid, did) || includesDid(admins, did),

  get: (id: Did): ChannelRecord | null => loadChannels().find((channel) => channel.id === id) ?? null,
};
