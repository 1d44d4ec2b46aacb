import type { Rows } from './rows';

/** Texts in the bubble of a message that claims to send money. They say that no money was sent. */
export const cryptoTransfer = {
  title: ['转账', 'Transfer'],
  claim: [
    '{name} 声称已发出。本应用没有钱包，不会有钱随消息到账。',
    '{name} claims to have sent this. This app has no wallet: no money comes with a message.',
  ],
  claimOwn: [
    '这只是一条消息。本应用没有钱包，没有转出任何钱。',
    'Only a message. This app has no wallet: no money has left you.',
  ],
} satisfies Rows;
