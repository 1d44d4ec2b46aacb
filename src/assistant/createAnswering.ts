/** Adds the assistant's answer to the conversation in which it was asked, and sends it to the members of a group. */
import { Haptics } from '../device/haptics';
import type { Services, Store } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import type { ChatMessage, Contact, MessageId } from '../foundation/records';
import { findContact } from '../messaging/contactList';
import { appendMessages, messagesOf } from '../messaging/conversations';
import { isBeingRead } from '../messaging/isBeingRead';
import { nextMessageId } from '../messaging/messageClock';
import { freeMessageId } from '../messaging/messageReducers';
import type { SendResult } from '../messaging/sending/entrySender';
import { isConnected } from '../messaging/session';
import { clockTimeLabel } from '../messaging/wording/timeLabels';
import { plainTextOf } from '../protocol/messageContent';
import { encodeRichMessage, MAX_MESSAGE_TEXT_LENGTH } from '../protocol/messageEnvelope';
import { AssistantAgent } from './AssistantAgent';
import { createAssistantLlmClient } from './cloud/assistantLlmClient';
import type { Cloud } from './cloudPort';
import { QuorBrain } from './QuorBrain';

type Deps = {
  store: Store;
  services: Pick<Services, 'session' | 'features'>;
  /** Aborted when the assistant should not wait for a cloud service any longer. */
  tooLate?: AbortSignal;
  agent?: Pick<AssistantAgent, 'consultAgent'>;
  newId?(): MessageId;
};

function createAgent(tooLate?: AbortSignal): AssistantAgent {
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const client = createAssistantLlmClient();
  const cloud: Cloud = { ask: (question, locale) => client.ask(question, locale, tooLate) };
  return new AssistantAgent({ brain: new QuorBrain({ cloud, now: sharedNow, random: Math.random, pause }), pause });
}

export function createAnswering(deps: Deps) {
  const { store, services, tooLate, agent = createAgent(tooLate), newId = nextMessageId } = deps;
  /**
   * The question to the assistant as it is stored now. Undefined if it was deleted or unsent or has disappeared, so that no answer is
   * needed.
   */
  function currentQuestion(thread: Contact, question: ChatMessage): ChatMessage | undefined {
    const { conversations, contacts } = store.get();
    if (!findContact(contacts, thread.did)) return undefined;
    const asked = messagesOf(conversations, thread.did).find((row) => row.isSelf && row.id === question.id);
    return asked?.recalled ? undefined : asked;
  }

  /** Sends the answer as a message of the user, marked with the assistant's name, because the assistant exists only on this device. */
  async function tellGroup({ did }: Contact, { id, sender, text, expireAt }: ChatMessage) {
    const { session, features } = services;
    const { groups } = features.outbound;
    if (!session || !groups || !isConnected(store.get(), session)) return;
    const body = plainTextOf({ text }) ?? '';
    const sent = encodeRichMessage({ body, id, forward: { senderName: sender }, expireAt });
    const { recipients, fanout } = await groups.buildGroupFanout(did, sent);
    if (recipients.length) await session.gateway.sendFanoutAndWait(recipients, fanout);
  }

  return async (thread: Contact, question: ChatMessage, sending: Promise<SendResult>): Promise<void> => {
    const me = store.get().myIdentity?.did;
    const { agentDid, agentName, thinkingTrace, finalAnswer } = await agent.consultAgent(plainTextOf(question) ?? '');
    const asked = currentQuestion(thread, question);
    if (!asked || store.get().myIdentity?.did !== me) return;

    // The assistant's answer needs an id that no message in the conversation has. If a friend's message had the same id, the answer would
    // be discarded.
    const taken = new Set(messagesOf(store.get().conversations, thread.did).map((row) => row.id));
    const id = freeMessageId(taken, newId());
    const body = finalAnswer.slice(0, MAX_MESSAGE_TEXT_LENGTH);
    const answer: ChatMessage = {
      id,
      sender: agentName,
      senderDid: agentDid,
      text: encodeRichMessage({ body, id, expireAt: asked.expireAt }),
      time: clockTimeLabel(id),
      isSelf: false,
      expireAt: asked.expireAt,
      isUnread: isBeingRead(store.get(), thread.did) ? undefined : true,
      thinkingTrace,
    };
    store.set('conversations', (all) => appendMessages(all, thread.did, answer));
    Haptics.trigger('success');
    if (!thread.isGroup) return;
    // The group gets the assistant's answer only after the question was sent. The answer is shown on this device before that.
    void sending
      .then(({ outcome }) =>
        outcome === 'sent' && currentQuestion(thread, question) ? tellGroup(thread, answer) : undefined,
      )
      .catch((error) => console.warn('[Assistant] the group did not get the answer', error));
  };
}
