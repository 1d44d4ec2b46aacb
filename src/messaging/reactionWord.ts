import { includesDid, isAgentDid, isGroupDid } from '../foundation/did';
import type { ChatMessage, Did } from '../foundation/records';
import { encodeReactionControl } from '../protocol/controlMessage';
import { sharedIdOf } from './messageReducers';

/**
 * Tells the others in a conversation of the user's reaction to a message. Null for an answer of the assistant between two people, which
 * stands on this device alone. A group has it as a message of the user, who asked.
 */
export function reactionWord(threadDid: Did, message: ChatMessage, emoji: string, me: Did): string | null {
  const isAnswer = isAgentDid(message.senderDid);
  if (isAnswer && !isGroupDid(threadDid)) return null;
  return encodeReactionControl(sharedIdOf(message), emoji, isAnswer ? me : message.senderDid);
}

/** The user's own reaction. Null where there is nothing to say. Others may still show what was taken back. */
export function ownReactionWord(threadDid: Did, message: ChatMessage, me: Did): string | null {
  const emoji = message.reactions?.find(({ dids }) => includesDid(dids, me))?.emoji ?? '';
  return emoji || message.isUnreacted ? reactionWord(threadDid, message, emoji, me) : null;
}
