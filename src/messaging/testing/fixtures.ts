/** People, messages and the app's state for tests. */
import { type AppState, createStore, type Store } from '../../foundation/app';
import type { ChatMessage, Contact, MessageId } from '../../foundation/records';
import { emptyMoments } from '../../moments/momentsState';
import type { SignalTarget } from '../controlKinds';
import { createPeerSignals } from '../receiving/peerSignals';
import { emptyMessagingState } from '../state';

export const ME = `did:quor:${'a'.repeat(32)}`;
export const BEA = `did:quor:${'b'.repeat(32)}`;
export const CAL = `did:quor:${'c'.repeat(32)}`;
export const GROUP_DID = `did:quor:group:${'1'.repeat(16)}`;

/** A fixed time for tests: the morning of 2026-01-01. Also used as the id of a message, because ids are made from the time of writing. */
export const T = 1_767_254_400_000;

export const message = (id: MessageId, text = `text ${id}`, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  sender: more.isSelf ? 'Me' : 'Bea',
  senderDid: more.isSelf ? ME : BEA,
  text,
  time: '08:00',
  isSelf: false,
  ...more,
});

export const person = (did: string, name: string, more: Partial<Contact> = {}): Contact => ({ did, name, ...more });

export const messagingStore = (state: Partial<AppState> = {}): Store =>
  createStore({
    ...emptyMessagingState,
    moments: emptyMoments,
    openSheets: [],
    myIdentity: { did: ME, nickname: 'Me', createdAt: 0 },
    myQuorId: 'me',
    ...state,
  } as AppState);

/** The service `otherDevice` for tests in which the account has only one device. */
export const onlyDevice = { mayTell: () => true, mayActForAccount: () => true };
/** The service `presenceGuard` for tests in which the user does not hide their presence. */
export const notHiding = { mayAnswer: () => true, whenMayAnswer: async () => {} };

/** Replaces the outbox for files in tests that send none. */
export const noUploads = {
  getAll: async () => [],
  takeBack: async () => false,
  emptyQuotes: async () => {},
  dropConversation: async () => {},
  clear: async () => {},
  resend: async () => false,
  flush: async () => {},
  stop: () => {},
};

/** A clock whose time is confirmed by the gateway. */
export const knownClock = (now: () => number) => ({
  isKnown: () => true,
  isSure: () => true,
  isOver: (end: number) => now() >= end,
  onKnown: () => () => {},
  whenKnown: async () => {},
});

/** Services that apply received signals to the state of a test, and send nothing. */
export const ownSignals = (store: Store): SignalTarget['services'] => ({
  peerSignals: createPeerSignals({
    store,
    services: {
      sendControl: async () => ({ outcome: 'sent' }),
      presenceGuard: notHiding,
      otherDevice: onlyDevice,
      messageOutbox: { sendMissing: async () => {} },
      receipts: { closeGaps: () => {} },
      stateSaver: { reread: async () => {}, changeMessages: () => {} },
    },
    now: Date.now,
    nextMessageId: () => T,
  }),
});
