import { includesDid, isAgentDid, isGroupDid, normalizeDid } from '../foundation/did';
import type { ChatMessage, Did, Time } from '../foundation/records';
import { encodeReactionControl } from '../protocol/controlMessage';
import { sharedIdOf } from './messageReducers';

/**
 * Encodes the user's reaction to a message as a signal. Returns null for a reaction to an answer of the assistant in a conversation of two
 * people, because only this device has that answer. In a group, the assistant's answer counts as a message of the user who asked.
 */
export function reactionSignal(
  threadDid: Did,
  message: ChatMessage,
  emoji: string,
  me: Did,
  chosenAt: Time | undefined = message.reactedAt?.[normalizeDid(me)],
): string | null {
  const isAnswer = isAgentDid(message.senderDid);
  if (isAnswer && !isGroupDid(threadDid)) return null;
  return encodeReactionControl(sharedIdOf(message), emoji, isAnswer ? me : message.senderDid, chosenAt);
}

/** Encodes the user's present reaction to a message, or its removal if others may still show it. Null if there is neither. */
export function ownReactionSignal(threadDid: Did, message: ChatMessage, me: Did): string | null {
  const emoji = message.reactions?.find(({ dids }) => includesDid(dids, me))?.emoji ?? '';
  return emoji || message.isUnreacted ? reactionSignal(threadDid, message, emoji, me) : null;
}
