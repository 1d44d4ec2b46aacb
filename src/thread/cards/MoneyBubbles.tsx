/**
 * Cards that speak of money. Anybody can write one and nothing moves by it, so they only say who claims what, and there is nothing
 * to press.
 */
import { ArrowLeftRight } from 'lucide-react';
import { useApp } from '../../foundation/app';
import { senderDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import type { BodyProps } from './bodyProps';
import { CardFrame, CardLine } from './CardFrame';
import { RedPacketStore } from './RedPacketStore';

/** Nothing for an amount that is none. */
const amountText = (amount: number, token: string): string =>
  amount > 0 ? `${amount.toLocaleString('en', { maximumFractionDigits: 8 })} ${token}` : '';

function Claim({ message }: { message: ChatMessage }) {
  const t = useT();
  const name = useApp(({ contacts, myIdentity }) => senderDisplayName(message.senderDid, contacts, myIdentity));
  return <CardLine>{message.isSelf ? t('cryptoTransfer.claimOwn') : t('cryptoTransfer.claim', { name })}</CardLine>;
}

export function TransferBubble({ body, message }: BodyProps<'crypto_transfer_v1'>) {
  const t = useT();
  const note = body.note?.trim();
  return (
    <CardFrame
      icon={<ArrowLeftRight size={22} />}
      title={amountText(body.amount, body.token) || t('cryptoTransfer.title')}
    >
      {note && <span dir="auto">{note}</span>}
      <Claim message={message} />
    </CardFrame>
  );
}

/** A packet that this device knows reads as it is noted here, whatever a later card says of it. */
export function RedPacketBubble({ body, message }: BodyProps<'red_packet_v1'>) {
  const t = useT();
  const packet = { ...body, type: body.packetType, ...RedPacketStore.getRedPacket(body.packetId) };
  const { type, exclusiveName, totalAmount, tokenSymbol, greetings } = packet;
  const kind = {
    lucky: () => t('redPacket.bubbleLucky'),
    exclusive: () => t('redPacket.bubbleExclusive', { target: exclusiveName }),
    equal: () => t('redPacket.bubbleNormal'),
  }[type]();
  return (
    <CardFrame icon="🧧" title={greetings.trim() || t('redPacket.title')}>
      <span>{[kind, amountText(totalAmount, tokenSymbol)].filter(Boolean).join(' · ')}</span>
      <Claim message={message} />
    </CardFrame>
  );
}
