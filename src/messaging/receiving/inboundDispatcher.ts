/**
 * Processes every delivery that reaches this device: from the gateway, by push notifications that came while the app was closed, and over
 * direct connections to other devices.
 */

import type { DecryptResult } from '../../crypto/actions';
import { decryptingMsOf } from '../../crypto/CryptoError';
import type { SharedClock } from '../../foundation/clock';
import { isPersonDid, normalizeDid, sameDid } from '../../foundation/did';
import { strangerName } from '../../foundation/displayNames';
import type { ExtensionPoints } from '../../foundation/features';
import { createQueues } from '../../foundation/queues';
import { numberInRange, parseFields, readDid, readFields, readText } from '../../foundation/readers';
import type { CipherEnvelope, Did } from '../../foundation/records';
import type { InboundDelivery, RelayEnvelope } from '../../gateway/wire';
import { parsePeerControl } from '../../protocol/controlMessage';
import { GROUP_ENCRYPTION_KEY_SIGNALS, GROUP_SIGNALS_SENT_TO_ONE_PERSON } from '../../protocol/groups/groupPayloads';
import { ENVELOPE_PREFIX } from '../../protocol/messageEnvelope';
import type { Arrival } from '../arrival';
import { batchPerScreenFrame } from '../batchPerScreenFrame';
import { findContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { friendGraceOf, parseFriendRequestEnvelope } from '../contacts/friendRequests';
import { createInboundFriendRequests, type InboundFriendRequestsDeps } from '../contacts/inboundFriendRequests';
import { addUnconfirmed } from '../contacts/isConfirmedPeer';
import { rankOf, standingOf } from '../contacts/standing';
import { kindOf } from '../controlKinds';
import { latestTime } from '../messageClock';
import { noteLostChange, noteWriterKnowsSession } from '../messageGaps';
import type { Session } from '../session';
import { deliveryIdOf } from './deliveryDedup';
import { createDeliveryLedger, type DeliveryLedgerDeps } from './deliveryLedger';
import type { DeliveryQueue } from './deliveryQueue';
import { createDeliveryRetries, type DeliveryRetriesDeps } from './deliveryRetries';
import { isHandledReset, noteHandledReset } from './handledResets';
import type { InboundControls } from './inboundControls';
import type { InboundMessages } from './inboundMessages';
import type { OtherDevice } from './otherDevice';
import type { OwnKeys } from './ownKeys';
import type { Receipts } from './receipts';
import {
  ENCRYPTION_SESSION_RESET_REASON_DEVICE_CHANGE,
  isDuplicateCryptoError,
  isUnreadableError,
  type SessionRecovery,
} from './sessionRecovery';
import { showElsewhereNotice } from './showElsewhereNotice';
import type { UndecryptedEnvelopes } from './undecryptedEnvelopes';

/**
 * The kinds of signals by which members of a group send each other keys, and messages that a gateway has lost. The protocol also defines
 * `group_sk_response`, which this app never sends.
 */
const GROUP_MEMBER_PAYLOADS: readonly unknown[] = [
  ...GROUP_ENCRYPTION_KEY_SIGNALS,
  'group_missed',
  'group_sk_response',
];
const GROUP_PAYLOADS: readonly unknown[] = [
  ...GROUP_SIGNALS_SENT_TO_ONE_PERSON,
  'group_sk_response',
  'group_unsupported',
];
const payloadKind = (text: string) => (text.startsWith('{') ? readText(parseFields(text)?.kind) : undefined);

/**
 * Whether this text is accepted although its sender is blocked. True for data that members of a shared group need, such as keys and
 * receipts, and for signals that take back a post, comment or like.
 */
function isAcceptedFromBlocked(text: string): boolean {
  const control = parsePeerControl(text);
  if (!control || control.kind === 'refused') return GROUP_MEMBER_PAYLOADS.includes(payloadKind(text));
  return control.kind === 'receipt' ? control.groupId !== undefined : Boolean(kindOf(control).takesBack?.(control));
}

/** Part of the name of the queue in which one sender's signals about groups wait, such as invitations and keys. */
const SENDERS_GROUP_SIGNAL_QUEUE_NAME_SUFFIX = 'groups';

type Deps = InboundFriendRequestsDeps &
  DeliveryLedgerDeps &
  DeliveryRetriesDeps & {
    clock: Pick<SharedClock, 'isKnown'>;
    services: {
      features: Pick<ExtensionPoints, 'inbound'>;
      inboundControls: InboundControls;
      inboundMessages: Pick<InboundMessages, 'add' | 'flush' | 'refuse'>;
      session: {
        crypto: Pick<Session['crypto'], 'decrypt'>;
      } | null;
      deliveryQueue: Pick<DeliveryQueue, 'add' | 'behindAuthor' | 'charge'>;
      otherDevice: Pick<OtherDevice, 'isKnown' | 'isOnline' | 'whenInUse' | 'whenOnline' | 'hasRenewedSince'>;
      ownKeys: Pick<OwnKeys, 'renew'>;
      receipts: Pick<Receipts, 'noteFailedDelivery' | 'letPass' | 'forgetFailedDelivery'>;
      sessionRecovery: Pick<SessionRecovery, 'recordSuccess' | 'recordFailure' | 'peerRenewedSession'>;
      undecryptedEnvelopes: Pick<UndecryptedEnvelopes, 'add'>;
    };
  };

/** Processes a delivery. Resolves when that is done, even if it has failed. */
export type InboundDispatcher = (delivery: InboundDelivery) => Promise<void>;

/** Thrown if the crypto worker has decrypted the envelope before, or can never decrypt it. `cause` is the crypto worker's error. */
class UndecryptableError extends Error {}
const isTemporary = (error: unknown) => !(error instanceof UndecryptableError);

const warn = (event: string, ...details: unknown[]) => console.warn(`[InboundDispatcher] ${event}`, ...details);

export function createInboundDispatcher(deps: Deps): InboundDispatcher {
  const { store, services, now, clock } = deps;
  const ledger = createDeliveryLedger(deps);
  const retries = createDeliveryRetries(deps);
  const handleFriendRequest = createInboundFriendRequests(deps);
  const inTurnOf = createQueues();

  const processedArrivals = batchPerScreenFrame<Arrival>((arrivals) => {
    services.inboundMessages.flush();
    ledger.confirmOnceStored(arrivals.map(({ delivery }) => delivery));
    for (const arrival of arrivals) {
      retries.noteSuccess(arrival);
      services.receipts.forgetFailedDelivery(arrival.senderDid, deliveryIdOf(arrival.delivery));
    }
  });

  const isUnwanted = (did: Did) => isBlocked(store.get().blockedPeers, did);

  /**
   * Handles data that apps exchange without their users, such as group keys. Returns true for all such data, even if nothing can handle
   * it, so that it is never shown as a message.
   */
  async function handlePayload(text: string, arrival: Arrival): Promise<boolean> {
    const isTagged = text.startsWith('__hv:') && !text.startsWith(ENVELOPE_PREFIX);
    const kind = isTagged ? text.split(':', 2)[1] : payloadKind(text);
    if (!isTagged && !kind?.startsWith('device_sync_') && !GROUP_PAYLOADS.includes(kind)) return false;
    const { groupPayload } = services.features.inbound;
    if (groupPayload && GROUP_PAYLOADS.includes(kind)) await groupPayload(text, arrival);
    else warn('nobody takes a payload of kind:', kind, arrival.senderDid);
    return true;
  }

  /** Adds the sender of a message to the chat list. This is not called for members of shared groups who only send keys. */
  function noteWriter({ senderDid, fromMe }: Arrival) {
    if (fromMe || !isPersonDid(senderDid) || findContact(store.get().contacts, senderDid)) return;
    // Strangers cannot choose the name under which they appear here. If the user once exchanged a friend request with this person, use
    // the name that the gateway's directory of users has for them.
    const known = friendGraceOf(senderDid) !== undefined ? services.quorIdService.lookupProfile(senderDid) : null;
    const name = known?.nickname ?? store.get().nicknames[senderDid];
    store.set('contacts', (all) => addUnconfirmed(all, senderDid, name && strangerName(name)));
  }

  /** The functions that can handle a decrypted text. They are called in this order until one of them returns true. */
  const textHandlers: readonly ((text: string, arrival: Arrival) => boolean | Promise<boolean>)[] = [
    (text, arrival) => services.features.inbound.filePacket?.(text, arrival) ?? false,
    (text, arrival) => services.inboundControls(text, arrival),
    (text, arrival) => services.features.inbound.ownDevices?.(text, arrival) ?? false,
    handlePayload,
    (text, arrival) => {
      noteWriter(arrival);
      services.inboundMessages.add(text, arrival);
      return true;
    },
  ];

  async function handleDecrypted({ text, isSessionReset, shouldRepublishBundle }: DecryptResult, arrival: Arrival) {
    const { senderDid } = arrival;
    // Messages of blocked people are dropped only now, after they were decrypted, so that the session still works after the user has
    // unblocked the person.
    if (isUnwanted(senderDid) && !isAcceptedFromBlocked(text)) return services.inboundMessages.refuse(text, arrival);
    services.sessionRecovery.recordSuccess(senderDid);
    noteWriterKnowsSession(senderDid, arrival.relayedAt);
    if (shouldRepublishBundle) services.ownKeys.renew();
    if (isSessionReset) return services.sessionRecovery.peerRenewedSession(senderDid, text);
    for (const handle of textHandlers) if (await handle(text, arrival)) return;
  }

  /**
   * Handles a session reset that a friend with a new phone sent to a former device of this account. This device has the chats now, so it
   * sends the friend the messages that the new phone lacks. The reset arrives again after each login, because it stays at the gateway for
   * the user's other devices.
   */
  async function handleFormerReset(arrival: Arrival) {
    const { delivery, senderDid } = arrival;
    const id = deliveryIdOf(delivery);
    if (isHandledReset(id)) return;
    await retries.withRetries(arrival, () =>
      services.sessionRecovery.peerRenewedSession(senderDid, ENCRYPTION_SESSION_RESET_REASON_DEVICE_CHANGE),
    );
    noteHandledReset(id);
  }

  /**
   * Handles an envelope that the crypto worker cannot decrypt. The envelope stays at the gateway if another device of the user may be able
   * to decrypt it, or if no new session with its sender could be begun yet.
   */
  async function handleUndecryptable(arrival: Arrival, error: unknown) {
    const { delivery, senderDid, fromMe, relayedAt } = arrival;
    if (isDuplicateCryptoError(error)) return processedArrivals.add(arrival);
    warn('decrypt message failed', error);
    // Count the envelope as undecryptable now, and not only when a new session has begun: that may take until the user touches this device.
    const standing = standingOf(store.get(), senderDid);
    services.undecryptedEnvelopes.add(standing === 'friend' ? senderDid : standing, delivery);
    // If another device of the user is connected, that device receives the envelope, too. So receipts for later messages do not wait until
    // this device can decrypt it.
    const hasArrived = () => services.receipts.forgetFailedDelivery(senderDid, deliveryIdOf(delivery));
    if (services.otherDevice.isOnline()) hasArrived();
    const { notify, call_id, service, type } = delivery.envelope as CipherEnvelope;
    const isText = notify !== false && !call_id;
    // The signal that cannot be decrypted may be an edit or unsending. Note its time, so that the change is accepted even if its sender
    // repeats it days later. Do this only for contacts, because strangers could use up the space for these notes.
    if (notify === false && service && type !== 'SESSION_RESET' && findContact(store.get().contacts, senderDid))
      noteLostChange(senderDid, relayedAt, delivery.is_doubted);
    if (notify !== false && !fromMe && !isUnwanted(senderDid)) void showElsewhereNotice(deps, arrival);
    const comesAgain = () => services.sessionRecovery.recordFailure(senderDid, error, relayedAt, isText);
    const isLost = isUnwanted(senderDid) || (!fromMe && (await comesAgain()));
    if (isLost && delivery.envelope.type === 'SESSION_RESET' && !isUnwanted(senderDid))
      await handleFormerReset(arrival);
    if (isLost && !services.otherDevice.isKnown()) return processedArrivals.add(arrival);
    ledger.forget(delivery);
    if (isLost) hasArrived();
  }

  /**
   * Some deliveries have to wait: signals about a group, such as invitations and keys, for the log of that group, and signals about a
   * message for earlier deliveries of the message's author. Returns a separate queue for them, so that they only delay deliveries that wait
   * for the same thing, and not everything else of their sender.
   */
  function ownQueueOf(text: string, arrival: Arrival): { name: string; isReady?: Promise<unknown> } | undefined {
    if (GROUP_PAYLOADS.includes(payloadKind(text))) return { name: SENDERS_GROUP_SIGNAL_QUEUE_NAME_SUFFIX };
    const control = parsePeerControl(text);
    const behind = services.deliveryQueue.behindAuthor(control, arrival);
    // Each delivery with a post, comment, like or deletion gets a queue of its own. So they are processed in parallel and stored together,
    // which is possible because each of them contains its position in their order.
    if (control?.kind === 'moments') return { name: deliveryIdOf(arrival.delivery), isReady: behind?.isRead };
    return behind && { name: behind.author, isReady: behind.isRead };
  }

  async function decryptAndHandle(arrival: Arrival): Promise<void> {
    const { delivery, senderDid } = arrival;
    /** Runs one step of processing this delivery, with retries. After a failure, no receipt covers the delivery until it was processed. */
    const step = <T>(attempt: () => Promise<T>) =>
      retries.withRetries(
        arrival,
        async () => {
          try {
            return await attempt();
          } catch (error) {
            services.receipts.noteFailedDelivery(senderDid, deliveryIdOf(delivery));
            throw error;
          }
        },
        isTemporary,
      );
    const opening = step(async () => {
      if (!services.session) throw new Error('Not connected');
      const { deliveryQueue, session } = services;
      try {
        const opened = await session.crypto.decrypt(
          delivery.envelope as CipherEnvelope,
          rankOf(store.get(), senderDid),
        );
        deliveryQueue.charge(senderDid, opened.tookMs);
        return opened;
      } catch (cause) {
        deliveryQueue.charge(senderDid, decryptingMsOf(cause));
        const isFinal = isDuplicateCryptoError(cause) || isUnreadableError(cause);
        throw isFinal ? new UndecryptableError('decrypt failed', { cause }) : cause;
      }
    });
    opening.catch(() => 'met below, in its turn');
    const takeEffect = async () => {
      try {
        const opened = await opening;
        await step(() => handleDecrypted(opened, arrival));
      } catch (error) {
        services.inboundMessages.flush();
        services.receipts.letPass(senderDid);
        throw error;
      }
    };
    // Decryption runs in parallel, but the deliveries of one sender take effect in the order in which they arrived.
    const { aside } = await inTurnOf(senderDid, async () => {
      const opened = await opening.catch(() => undefined);
      const wait = opened && ownQueueOf(opened.text, arrival);
      if (!wait) return { aside: await takeEffect() };
      return {
        aside: inTurnOf(`${senderDid} ${wait.name}`, async () => wait.isReady?.then(takeEffect) ?? takeEffect()),
      };
    });
    await aside;
  }

  /** The function that handles each type of envelope. If it returns false, the delivery is not confirmed, so the gateway keeps it. */
  const typeHandlers: Record<RelayEnvelope['type'] | 'CHAT', (arrival: Arrival) => Promise<unknown>> = {
    MESSAGE: decryptAndHandle,
    PREKEY_MESSAGE: decryptAndHandle,
    SESSION_RESET: decryptAndHandle,
    async GROUP_FANOUT(arrival) {
      const { groupFanout } = services.features.inbound;
      const { envelope } = arrival.delivery;
      // The envelope's field `group_id` could be wrong. Only the group id next to the ciphertext proves for which group the message was
      // encrypted.
      const provenGroup = readText(readFields(envelope.sk)?.group_id);
      if (!sameDid(readText(envelope.group_id), provenGroup))
        warn('rejecting GROUP_FANOUT group mismatch:', arrival.senderDid);
      else if (groupFanout) {
        // The message to the group has to wait for its sender's earlier deliveries, because one of them may contain its key.
        const aboutGroups = () =>
          inTurnOf(`${arrival.senderDid} ${SENDERS_GROUP_SIGNAL_QUEUE_NAME_SUFFIX}`, async () => {});
        const earlier = inTurnOf(arrival.senderDid, async () => ({ all: aboutGroups() })).then(({ all }) => all);
        return retries.withRetries(arrival, async () => groupFanout(envelope, arrival, earlier));
      }
      return warn('dropping a message to a group from:', arrival.senderDid);
    },
    async FRIEND_REQUEST(arrival) {
      const request = parseFriendRequestEnvelope(arrival.delivery.envelope);
      if (request && !isUnwanted(arrival.senderDid))
        await retries.withRetries(arrival, () => handleFriendRequest(request));
    },
    /** Refuses `CHAT` envelopes, in which an earlier protocol sent unencrypted messages. */
    async CHAT({ senderDid }) {
      warn('rejected unencrypted legacy CHAT envelope from:', senderDid);
    },
  };

  const senderOf = ({ envelope }: InboundDelivery) => normalizeDid(readDid(envelope.sender_did) ?? '');
  const queueDelivery: InboundDispatcher = (delivery) =>
    services.deliveryQueue.add(deliveryIdOf(delivery), senderOf(delivery), () => processDelivery(delivery));

  async function processDelivery(delivery: InboundDelivery): Promise<void> {
    if (!ledger.admit(delivery)) return;
    const { envelope } = delivery;
    // `relayedAt` is when the gateway accepted the envelope. The ids and ages of messages depend on it, so a time in the future is replaced
    // by the present time. Until this device has compared its clock with the gateway's, it accepts any time.
    const latest = clock.isKnown() ? latestTime(now()) : Number.MAX_SAFE_INTEGER;
    const relayedAt = numberInRange(delivery.relayed_at, 1, latest) ?? now();
    const senderDid = senderOf(delivery);
    const arrival = {
      delivery,
      senderDid,
      threadDid: senderDid,
      relayedAt,
      fromMe: sameDid(senderDid, store.get().myIdentity?.did),
    };
    const leaveAtGateway = (error: unknown) => {
      warn('a delivery has to come again', error);
      ledger.forget(delivery);
      if (retries.giveUp(arrival)) void queueDelivery(delivery);
    };
    try {
      const handle = senderDid && Object.hasOwn(typeHandlers, envelope.type) ? typeHandlers[envelope.type] : undefined;
      if ((await handle?.(arrival)) === false) ledger.forget(delivery);
      // Friend requests are not encrypted, so all devices of the user can read them. If there is another device, the request is confirmed
      // to the gateway only when the user touches this one. If the user touches the other device first, that device still gets the request.
      else if (envelope.type === 'FRIEND_REQUEST')
        void services.otherDevice.whenInUse().then(() => processedArrivals.add(arrival));
      else processedArrivals.add(arrival);
    } catch (error) {
      if (error instanceof UndecryptableError)
        return void handleUndecryptable(arrival, error.cause).catch(leaveAtGateway);
      leaveAtGateway(error);
    }
  }

  return queueDelivery;
}

declare module '../../foundation/app' {
  interface Services {
    inboundDispatcher: InboundDispatcher;
  }
}
