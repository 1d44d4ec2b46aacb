import { useApp, useServices } from '../../foundation/app';
import type { Contact } from '../../foundation/records';
import { conversationKind, readOnlyReasonOf } from '../../messaging/conversationKind';

/** Returns the function that starts a call with this person, or a meeting in this group. Undefined if calls are not possible here. */
export function useStartCall(contact: Contact) {
  const { startCall, startMeeting } = useServices().features.thread;
  const isClosed = useApp((state) => readOnlyReasonOf(state, contact) !== null);
  const start = { person: startCall, group: startMeeting, channel: undefined, assistant: undefined };
  return isClosed ? undefined : start[conversationKind(contact)];
}
