import { useApp, useServices } from '../../foundation/app';
import type { Contact } from '../../foundation/records';
import { closureOf, conversationKind } from '../../messaging/conversationKind';

/** Undefined where nobody can be called. In a group it is a meeting. */
export function useStartCall(contact: Contact) {
  const { startCall, startMeeting } = useServices().features.thread;
  const isClosed = useApp((state) => closureOf(state, contact) !== null);
  const start = { person: startCall, group: startMeeting, channel: undefined, assistant: undefined };
  return isClosed ? undefined : start[conversationKind(contact)];
}
