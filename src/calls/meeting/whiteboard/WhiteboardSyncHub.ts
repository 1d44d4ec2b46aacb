/**
 * Holds the whiteboards of all groups, and passes their messages to and from the running meeting, which sends them to the other members.
 */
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
    /**
     * A running meeting passes the function `send`, which sends whiteboard messages to the other participants. Returns a function that
     * removes `send` again.
     */
    registerTransport(send: Listener): () => void {
      broadcastHandlers.add(send);
      return () => void broadcastHandlers.delete(send);
    },

    /**
     * Calls `listener` for each message to the whiteboard of `chatId`, which must be normalised. Returns the function that removes the
     * listener.
     */
    subscribe(chatId: GroupId, listener: Listener): () => void {
      const here = listeners.get(chatId) ?? new Set();
      listeners.set(chatId, here.add(listener));
      return () => {
        here.delete(listener);
        if (!here.size && listeners.get(chatId) === here) listeners.delete(chatId);
      };
    },

    /** Passes a message from another member of the meeting to the whiteboard of its group. */
    dispatchRemote,

    /** Applies a message of the user to the whiteboard on this page, and sends it to the other members. */
    broadcastLocal(message: WhiteboardSyncMessage): void {
      dispatchRemote(message);
      tell(broadcastHandlers, message, 'transport');
    },
  };
  return {
    ...hub,
    /** The whiteboard of a group. It is always the same object, so the group's meeting and the open screen share it. */
    boardOf(chatId: GroupId): WhiteboardSync {
      const board = boards.get(chatId) ?? createWhiteboardSync({ ...user, hub, chatId });
      boards.set(chatId, board);
      return board;
    },
  };
}
