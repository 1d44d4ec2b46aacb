/**
 * Cards for messages about money. The app has no wallet, and anybody can send such a message. So the cards only say who claims to have sent
 * or received money, and have no buttons.
 */
import { ArrowLeftRight } from 'lucide-react';
import { useApp } from '../../foundation/app';
import { senderDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import type { BodyProps } from './bodyProps';
import { CardFrame, CardLine } from './CardFrame';
import { RedPacketStore } from './RedPacketStore';

/** Formats an amount of money, such as "5,000 USDT". Returns an empty text if the amount is not positive. */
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

/**
 * If this device has already stored this red packet (a gift of money), show the stored amount, because a later message could claim another
 * one.
 */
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
