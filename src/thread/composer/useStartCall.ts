import { useServices } from '../../foundation/app';
import type { Contact } from '../../foundation/records';

/** Undefined where nobody can be called. In a group it is a meeting. */
export function useStartCall({ isGroup, isAi, isChannel, groupClosed, removedFromGroup }: Contact) {
  const { startCall, startMeeting } = useServices().features.thread;
  if (isAi || isChannel || groupClosed || removedFromGroup) return undefined;
  return isGroup ? startMeeting : startCall;
}
