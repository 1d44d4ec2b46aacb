import { beforeEach, expect, test, vi } from 'vitest';
import { writeLocalJson } from '../../device/localStore';
import { stubPage } from '../../device/testing/stubPage';
import type { Contact } from '../../foundation/records';
import { BEA, CAL, ME, messagingStore, person } from '../../messaging/testing/fixtures';
import { CHANNELS_KEY, ChannelStore } from './ChannelStore';
import { followChannels } from './channelContacts';

let tellTab: (event: { key: string | null }) => void;
beforeEach(() => {
  stubPage();
  vi.stubGlobal('addEventListener', (_: string, listener: typeof tellTab) => {
    tellTab = listener;
  });
  return () => void vi.unstubAllGlobals();
});

const create = (name: string) =>
  ChannelStore.createChannel({ name, description: ' ', creatorDid: ME.toUpperCase(), isPublic: true });

test('a new channel has only its creator as subscriber, who may write even after unsubscribing', () => {
  const [news, notes] = [create('News'), create(' Notes ')];
  expect(ChannelStore.loadChannels()).toEqual([notes, news]);
  expect(notes).toMatchObject({ name: 'Notes', avatarEmoji: '📢', admins: [ME], subscriberCount: 1 });
  ChannelStore.subscribe(news.id, BEA);
  expect(ChannelStore.subscribe(news.id, BEA.toUpperCase())).toMatchObject({
    subscribers: [ME, BEA],
    subscriberCount: 2,
  });
  const left = ChannelStore.unsubscribe(news.id, ME)!;
  expect([left.subscribers, ChannelStore.canBroadcast(left, ME), ChannelStore.canBroadcast(left, BEA)]).toEqual([
    [BEA],
    true,
    false,
  ]);
  expect([ChannelStore.subscribe('did:quor:channel:1_x', BEA), ChannelStore.get('x')]).toEqual([null, null]);
  writeLocalJson(CHANNELS_KEY, { not: 'a list' });
  expect(ChannelStore.loadChannels()).toEqual([]);
});

test('a channel that another tab creates appears in this tab, too, and a deleted channel does not come back', () => {
  const notes = create('Notes');
  const store = messagingStore({ contacts: [person(CAL, 'Cal')] });
  followChannels({ store, services: {} as never });
  const names = () => store.get().contacts.map(({ name, isChannel }) => (isChannel ? `#${name}` : name));
  expect(names()).toEqual(['#Notes', 'Cal']);

  // Another tab creates a channel. Its entry in the contact list arrives without the fields that make it a channel.
  const news = create('News');
  store.set('contacts', (all): readonly Contact[] => [...all, person(news.id, 'News')]);
  tellTab({ key: CHANNELS_KEY });
  expect(names()).toEqual(['#Notes', 'Cal', '#News']);
  expect(store.get().contacts[2]).toMatchObject({ channelCreatorDid: ME, subscriberCount: 1 });

  // Deleting the chat also deletes the channel. It does not come back when another tab reports afterwards that the stored channels have
  // changed.
  store.set('contacts', (all) => all.filter(({ did }) => did !== notes.id));
  tellTab({ key: CHANNELS_KEY });
  expect([names(), ChannelStore.loadChannels()]).toEqual([['Cal', '#News'], [news]]);
});
