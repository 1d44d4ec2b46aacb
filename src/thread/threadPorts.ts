/** What other features add to an open conversation. If a feature is missing, its button or banner is not shown. */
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
   * A stranger has added the user to a group with a very long log, which the app does not load by itself. This loads the log after the user
   * has agreed.
   */
  loadLongGroup?(groupId: GroupId): void;
  /** Asks a group's members for the keys of messages that this device cannot decrypt yet. */
  syncGroupKey?(groupId: GroupId): void;
  /** Banners below the header of the conversation, for example about a running meeting. */
  Banners?: InThread;
  /** A text for an empty chat, which explains that its older messages are on another device or in a backup. */
  FormerChats?: ComponentType;
  /** A panel that floats over the messages of every conversation, such as the one for a live audio room. */
  Panel?: ComponentType;
};

declare module '../foundation/features' {
  interface ExtensionPoints {
    thread: ThreadPorts;
  }
}
