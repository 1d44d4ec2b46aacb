/** What other features add to an open conversation. If one is missing, its button or banner is not shown. */
import type { ComponentType } from 'react';
import type { Did, GroupId } from '../foundation/records';
import type { CallMode } from '../protocol/controls/localNotices';

type InThread = ComponentType<{ did: Did }>;

export type ThreadPorts = {
  startCall?(did: Did, mode: CallMode): void;
  startMeeting?(groupId: GroupId, mode: CallMode): void;
  openGroupInfo?(groupId: GroupId): void;
  openGroupNotice?(groupId: GroupId): void;
  /**
   * Loads the log of a group to which a stranger added the user. If this log is very long, the app only loads it after the user has agreed.
   */
  loadLongGroup?(groupId: GroupId): void;
  /** Asks the group's members for the key of messages that this device cannot decrypt yet. */
  syncGroupKey?(groupId: GroupId): void;
  /** Banners under the header, such as for a running meeting. */
  Banners?: InThread;
  /** Explains an empty chat whose older messages are on another device or in a backup. */
  FormerChats?: ComponentType;
  /** A panel that floats over the messages of every conversation. */
  Panel?: ComponentType;
};

declare module '../foundation/features' {
  interface ExtensionPoints {
    thread: ThreadPorts;
  }
}
