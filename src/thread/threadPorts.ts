/** What other parts of the app add to an open conversation. Whatever is missing has no button and takes no room. */
import type { ComponentType } from 'react';
import type { Did, GroupId } from '../foundation/records';
import type { CallMode } from '../protocol/controls/localNotices';

type InThread = ComponentType<{ did: Did }>;

export type ThreadPorts = {
  startCall?(did: Did, mode: CallMode): void;
  startMeeting?(groupId: GroupId, mode: CallMode): void;
  openGroupInfo?(groupId: GroupId): void;
  openGroupNotice?(groupId: GroupId): void;
  /** The group of a stranger whose log waits for the user's word. */
  loadLongGroup?(groupId: GroupId): void;
  /** Asks for the key when messages came before it. */
  syncGroupKey?(groupId: GroupId): void;
  /** Under the header: a running meeting, the timer of disappearing messages. */
  Banners?: InThread;
  /** Where a conversation has no messages here, and is older than the chats on this device. */
  FormerChats?: ComponentType;
  /** Over the messages, whichever conversation is open. */
  Panel?: ComponentType;
};

declare module '../foundation/features' {
  interface Rooms {
    thread: ThreadPorts;
  }
}
