/**
 * Which component draws which kind of card in a message. Features can add more. If a card has no component, its message shows the same text
 * as the chat list.
 */
import type { ComponentType } from 'react';
import type { BodyKind, BodyProps } from './bodyProps';
import { ContactCardBubble } from './ContactCardBubble';
import { FileOfferCard } from './FileOfferCard';
import { LocationBubble } from './LocationBubble';
import { RedPacketBubble, TransferBubble } from './MoneyBubbles';

type BodyRenderers = { readonly [K in BodyKind]?: ComponentType<BodyProps<K>> };

declare module '../../foundation/features' {
  interface ExtensionPoints {
    bodies: BodyRenderers;
  }
}

export const bodyRenderers: BodyRenderers = {
  location_v1: LocationBubble,
  card_v1: ContactCardBubble,
  crypto_transfer_v1: TransferBubble,
  red_packet_v1: RedPacketBubble,
  p2p_file_offer_v1: FileOfferCard,
};
