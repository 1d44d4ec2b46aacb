/** Keeps the board of each group, and hands what is drawn to it and, by way of a meeting, to those of others. */
import type { GroupId } from '../../../foundation/records';
import { createWhiteboardSync, type WhiteboardSync, type WhiteboardUser } from './WhiteboardSync';
import type { WhiteboardSyncMessage } from './whiteboardMessage';

type Listener = (message: WhiteboardSyncMessage) => void;

export type WhiteboardSyncHub = ReturnType<typeof createWhiteboardSyncHub>;

declare module '../../../foundation/app' {
  interface Services {
    whiteboardHub: WhiteboardSyncHub;
  }
}

export function createWhiteboardSyncHub(user: WhiteboardUser) {
  const boards = new Map<GroupId, WhiteboardSync>();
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

  const hub = {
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
  return {
    ...hub,
    /** The same one for the meeting of a group and for the screen that shows it. */
    boardOf(chatId: GroupId): WhiteboardSync {
      const board = boards.get(chatId) ?? createWhiteboardSync({ ...user, hub, chatId });
      boards.set(chatId, board);
      return board;
    },
  };
}
