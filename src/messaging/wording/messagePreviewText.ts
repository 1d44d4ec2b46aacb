/** A message in one line, for the list of chats, replies, pinned messages and forwarding. */
import { formatDisplayName } from '../../foundation/displayNames';
import type { ChatMessage } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { messageContent } from '../../protocol/messageContent';
import type { StructuredBody } from '../../protocol/structuredBody';
import type { Reader } from './groupSystemText';
import { systemMessageText } from './systemMessageText';

function mediaPreviewText({ mime, name }: { mime: string; name: string }): string {
  if (mime.startsWith('image/')) return translate('msg.photo');
  if (mime.startsWith('audio/')) return translate('msg.voice');
  if (mime.startsWith('video/')) return translate('msg.video');
  return translate('msg.file', { name: name || translate('msg.fileGeneric') });
}

/**
 * The preview of a message that is drawn as a card, such as a contact or a place. Undefined for an offered file without a name: its preview
 * is the text of the message.
 */
function cardPreviewText(card: StructuredBody): string | undefined {
  switch (card.type) {
    case 'card_v1':
      return translate('msg.card', { name: formatDisplayName(card.nickname, card.did), did: card.did });
    case 'location_v1':
      return translate('msg.location', { label: card.label || `${card.lat},${card.lon}` });
    case 'p2p_file_offer_v1': {
      const { fileName, fileSize } = card.manifest;
      return fileName && translate('msg.p2pFile', { name: fileName, mb: (fileSize / 1_048_576).toFixed(1) });
    }
    case 'crypto_transfer_v1':
      return `[${translate('cryptoTransfer.title')}]`;
    case 'red_packet_v1':
      return `[${translate('redPacket.title')}]`;
    case 'red_packet_claim_v1':
      return `[${translate('redPacket.title')}] ${card.claimerName}`;
    case 'alpha_strategy_v1':
      return translate(card.action === 'LONG' ? 'msg.strategyLong' : 'msg.strategyShort', { symbol: card.symbol });
  }
}

export function messagePreviewText(message: ChatMessage, reader: Reader): string {
  if (message.recalled) return translate('msg.recalled');
  const { body, control, media, pendingMedia, card } = messageContent(message);
  if (control || message.isSystem) return systemMessageText(message, reader) ?? '';
  const attachment = media ?? pendingMedia;
  if (attachment) return mediaPreviewText(attachment);
  return (card && cardPreviewText(card)) ?? body;
}
