/** Hands what is drawn to all open boards of a group: those of this page, and by way of a meeting those of others. */
import type { GroupId } from '../../../foundation/records';
import type { WhiteboardSyncMessage } from './whiteboardMessage';

type Listener = (message: WhiteboardSyncMessage) => void;

export type WhiteboardSyncHub = ReturnType<typeof createWhiteboardSyncHub>;

declare module '../../../foundation/app' {
  interface Services {
    whiteboardHub: WhiteboardSyncHub;
  }
}

export function createWhiteboardSyncHub() {
  const listeners = new Map<GroupId, Set<Listener>>();
  const broadcastHandlers = new Set<Listener>();

  function tell(all: Iterable<Listener>, message: WhiteboardSyncMessage, whose: string) {
    for (const one of [...all]) {
      try {
        one(message);
      } catch (error) {
        console.warn(`[WhiteboardSyncHub] ${whose} error:`, error);
      }
    }
  }
  const dispatchRemote = (message: WhiteboardSyncMessage): void =>
    tell(listeners.get(message.chatId) ?? [], message, 'listener');

  return {
    /** A running meeting adds itself. Returns the undo. */
    registerTransport(send: Listener): () => void {
      broadcastHandlers.add(send);
      return () => void broadcastHandlers.delete(send);
    },

    /** `chatId` as it stands in the messages: normalised. Returns the undo. */
    subscribe(chatId: GroupId, listener: Listener): () => void {
      const here = listeners.get(chatId) ?? new Set();
      listeners.set(chatId, here.add(listener));
      return () => {
        here.delete(listener);
        if (!here.size && listeners.get(chatId) === here) listeners.delete(chatId);
      };
    },

    /** From somebody else in the meeting. */
    dispatchRemote,

    /** Tells every board, those of this page included. */
    broadcastLocal(message: WhiteboardSyncMessage): void {
      dispatchRemote(message);
      tell(broadcastHandlers, message, 'transport');
    },
  };
}
