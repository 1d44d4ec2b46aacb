/**
 * The component for each kind of card. Features can add more. A card without a component is shown as the text that the chat list has for
 * it.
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
