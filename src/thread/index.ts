import type { Feature } from '../foundation/features';
import type { ChatMessage, Did } from '../foundation/records';

declare module '../foundation/sheets' {
  interface Sheets {
    messageMenu: { did: Did; message: ChatMessage };
    /** Messages of a conversation that the user is about to forward. */
    forward: { did: Did; messages: readonly ChatMessage[] };
    remark: { did: Did };
  }
}

/** The open conversation, and what can be done with its messages. */
export const conversation = {
  sheets: {
    messageMenu: () => import('./sheets/MessageActionSheet').then((module) => module.MessageActionSheet),
    forward: () => import('./sheets/ForwardPickerSheet').then((module) => module.ForwardPickerSheet),
    remark: () => import('./sheets/ContactRemarkSheet').then((module) => module.ContactRemarkSheet),
  },
} satisfies Feature;
