import type { Feature } from '../../foundation/features';

/** The account moves to another device, with all that hangs on it. */
export const transfer = {
  meRows: () => import('./TransferSection').then(({ TransferSection }) => ({ account: { transfer: TransferSection } })),
} satisfies Feature;
