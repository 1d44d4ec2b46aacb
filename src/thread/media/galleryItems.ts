/** Lists the media, files and links of a conversation, newest first. */
import { cutText } from '../../foundation/characters';
import { parseUrl } from '../../foundation/parseUrl';
import type { ChatMessage, MediaDescriptor } from '../../foundation/records';
import { mediaKind } from '../../protocol/media';
import { messageContent } from '../../protocol/messageContent';

export type SharedMedia = { message: ChatMessage; media: MediaDescriptor };
export type SharedLink = { message: ChatMessage; url: string; domain: string; context: string };
export type GalleryItems = { media: SharedMedia[]; files: SharedMedia[]; links: SharedLink[] };

const MAX_MESSAGE_EXCERPT_LENGTH_BESIDE_SHARED_LINK = 80;
/** Finds links in a message. A punctuation mark at the end does not belong to the link. */
const LINK_PATTERN = /https?:\/\/[^\s<>"{}|\\^`]*[^\s<>"{}|\\^`.,;:!]/gi;

function linksIn(message: ChatMessage, body: string): SharedLink[] {
  return (body.match(LINK_PATTERN) ?? []).flatMap((url) => {
    const domain = parseUrl(url)?.hostname;
    if (domain === undefined) return [];
    return [
      {
        message,
        url,
        domain,
        context: cutText(body.replace(url, '').trim(), MAX_MESSAGE_EXCERPT_LENGTH_BESIDE_SHARED_LINK),
      },
    ];
  });
}

export function galleryItems(messages: readonly ChatMessage[]): GalleryItems {
  const items: GalleryItems = { media: [], files: [], links: [] };
  for (const message of messages) {
    if (!message.text || message.isSystem || message.recalled) continue;
    const { media, pendingMedia, control, card, body } = messageContent(message);
    if (media) {
      const kind = mediaKind(media);
      // The gallery contains no voice notes, because they only make sense within their conversation.
      if (kind === 'sound') continue;
      const isFilm = media.mime.startsWith('video/');
      items[kind === 'picture' || isFilm ? 'media' : 'files'].push({ message, media });
    } else if (!pendingMedia && !control && !card) items.links.push(...linksIn(message, body));
  }
  for (const list of Object.values(items)) list.reverse();
  return items;
}
