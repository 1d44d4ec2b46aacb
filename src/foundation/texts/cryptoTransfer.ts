import type { Rows } from './rows';

/** Bubbles that show a transfer. */
export const cryptoTransfer = {
  title: ['转账', 'Transfer'],
  bubbleSent: ['已转出', 'Transfer sent'],
  bubbleReceived: ['已收到转账', 'Transfer received'],
  bubbleOut: ['转出', 'Sent'],
  bubbleIn: ['转入', 'Received'],
  zeroGasTag: ['免手续费', 'No fees'],
} satisfies Rows;
