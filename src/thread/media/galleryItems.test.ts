import { expect, test } from 'vitest';
import type { ChatMessage } from '../../foundation/records';
import { galleryItems } from './galleryItems';

const message = (id: number, text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ id, sender: '', senderDid: 'did:quor:a', time: '10:00', isSelf: false, text },
  ...more,
});
const file = (id: number, mime: string, more?: Partial<ChatMessage>) =>
  message(id, JSON.stringify({ type: 'media_v1', cid: `${id}`, mime, key: 'k', iv: 'i', size: 1, name: 'a' }), more);

test('the gallery lists media, files and links, newest first, but no voice notes', () => {
  const { media, files, links } = galleryItems([
    file(1, 'image/jpeg'),
    file(2, 'video/mp4'),
    file(3, 'audio/webm'),
    file(4, 'application/pdf'),
    file(5, 'image/svg+xml'),
    file(6, 'image/png', { recalled: true }),
    message(7, 'Look at https://a.example/x?y=1. And at HTTP://b.example, please'),
    message(8, 'https:// is no link'),
  ]);
  const idsOf = (items: { message: ChatMessage }[]) => items.map((item) => item.message.id);
  expect(idsOf(media)).toEqual([2, 1]);
  expect(idsOf(files)).toEqual([5, 4]);
  expect(links.map(({ url, domain }) => [url, domain])).toEqual([
    ['HTTP://b.example', 'b.example'],
    ['https://a.example/x?y=1', 'a.example'],
  ]);
  expect(links[1]!.context).toBe('Look at . And at HTTP://b.example, please');
});
