/** The text and category of a message, as the search uses them. */
import type { ChatMessage } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { messageContent } from '../../protocol/messageContent';
import { messagePreviewText } from '../wording/messagePreviewText';

export const SEARCH_CATEGORIES = ['all', 'media', 'audio', 'file', 'transfer', 'link'] as const;
export type SearchCategory = (typeof SEARCH_CATEGORIES)[number];

/**
 * The first pattern that matches a plain text decides its search category. Some attachments are sent as a text in brackets, such as "[voice
 * 3 s]".
 */
const SEARCH_CATEGORY_PATTERNS: readonly [SearchCategory, RegExp][] = [
  ['transfer', /\[(转账|红包|crypto transfer|red packet)\]/i],
  ['audio', /\[(语音|voice)/i],
  ['media', /\[(图片|视频|相册|image|video)\]/i],
  ['file', /\[(文件|file)\]|\.(pdf|zip|tar|gz|txt|md|docx?|xlsx?|csv|json)\b/i],
  ['link', /https?:\/\/\S|www\.\S/i],
];

const CARD_CATEGORIES: Readonly<Record<string, SearchCategory>> = {
  crypto_transfer_v1: 'transfer',
  red_packet_v1: 'transfer',
  red_packet_claim_v1: 'transfer',
  p2p_file_offer_v1: 'file',
};

export function searchCategoryOf(message: ChatMessage): SearchCategory {
  const { body, media, pendingMedia, card } = messageContent(message);
  const mime = (media ?? pendingMedia)?.mime.toLowerCase();
  if (mime !== undefined) return /^(image|video)\//.test(mime) ? 'media' : mime.startsWith('audio/') ? 'audio' : 'file';
  if (card) return CARD_CATEGORIES[card.type] ?? 'all';
  return SEARCH_CATEGORY_PATTERNS.find(([, pattern]) => pattern.test(body))?.[0] ?? 'all';
}

/** The preview of a message, with the name of an attachment if the preview lacks it. */
export function searchSnippetText(message: ChatMessage): string {
  if (message.recalled) return translate('chats.searchRecalled');
  const { media, pendingMedia } = messageContent(message);
  const name = (media ?? pendingMedia)?.name ?? '';
  const preview = messagePreviewText(message, { contacts: [] }).trim();
  return preview.includes(name) ? preview : `${preview} ${name}`;
}

export type SearchText = { category: SearchCategory; lowerCase: string };

/** The text of a message for the search. Null for notices and signals, which are not searched. */
export function searchTextOf(message: ChatMessage): SearchText | null {
  // Parse a copy of the message, because results of parsing are cached as long as the message exists, and the search needs them only once.
  const read = { ...message };
  if (read.isSystem || messageContent(read).control) return null;
  return { category: searchCategoryOf(read), lowerCase: searchSnippetText(read).toLowerCase() };
}
