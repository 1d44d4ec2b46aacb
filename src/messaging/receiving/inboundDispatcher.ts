/**
 * Processes everything that reaches this device: from the gateway, from pushes that came while the app was closed, and over direct
 * connections.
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
import { GROUP_KEY_TAGS, GROUP_SIGNAL_TAGS } from '../../protocol/groups/groupPayloads';
import { ENVELOPE_PREFIX } from '../../protocol/messageEnvelope';
import type { Arrival } from '../arrival';
import { findContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { friendGraceOf, parseFriendRequestEnvelope } from '../contacts/friendRequests';
import { createInboundFriendRequests, type InboundFriendRequestsDeps } from '../contacts/inboundFriendRequests';
import { addUnconfirmed } from '../contacts/isConfirmedPeer';
import { rankOf, standingOf } from '../contacts/standing';
import { kindOf } from '../controlKinds';
import { latestTime } from '../messageClock';
import { noteLostChange, noteWriterKnowsSession } from '../messageGaps';
import { perFrame } from '../perFrame';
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
  DEVICE_TRANSFER_REASON,
  isDuplicateCryptoError,
  isUnreadableError,
  type SessionRecovery,
} from './sessionRecovery';
import { showElsewhereNotice } from './showElsewhereNotice';
import type { UndecryptedEnvelopes } from './undecryptedEnvelopes';

/**
 * Payloads that members of a group send each other: keys, and messages that a gateway has lost. The protocol also defines
 * `group_sk_response`, which this app never sends.
 */
const GROUP_MEMBER_PAYLOADS: readonly unknown[] = [...GROUP_KEY_TAGS, 'group_missed', 'group_sk_response'];
const GROUP_PAYLOADS: readonly unknown[] = [...GROUP_SIGNAL_TAGS, 'group_sk_response', 'group_unsupported'];
const payloadKind = (text: string) => (text.startsWith('{') ? readText(parseFields(text)?.kind) : undefined);

/** Blocked people are still heard in shared groups, and when they take something back, such as a message. */
function isAcceptedFromBlocked(text: string): boolean {
  const control = parsePeerControl(text);
  if (!control || control.kind === 'refused') return GROUP_MEMBER_PAYLOADS.includes(payloadKind(text));
  return control.kind === 'receipt' ? control.groupId !== undefined : Boolean(kindOf(control).takesBack?.(control));
}

/** Name of the queue for group payloads of one sender. */
const GROUP_PAYLOAD_QUEUE = 'groups';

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
      receipts: Pick<Receipts, 'miss' | 'letPass' | 'settle'>;
      sessionRecovery: Pick<SessionRecovery, 'recordSuccess' | 'recordFailure' | 'peerRenewedSession'>;
      undecryptedEnvelopes: Pick<UndecryptedEnvelopes, 'add'>;
    };
  };

/** Resolves when the delivery has been processed, also if that failed. */
export type InboundDispatcher = (delivery: InboundDelivery) => Promise<void>;

/** The crypto worker says that an envelope was decrypted before, or never can be. Its error is the `cause`. */
class UndecryptableError extends Error {}
const isTemporary = (error: unknown) => !(error instanceof UndecryptableError);

const warn = (event: string, ...details: unknown[]) => console.warn(`[InboundDispatcher] ${event}`, ...details);

export function createInboundDispatcher(deps: Deps): InboundDispatcher {
  const { store, services, now, clock } = deps;
  const ledger = createDeliveryLedger(deps);
  const retries = createDeliveryRetries(deps);
  const handleFriendRequest = createInboundFriendRequests(deps);
  const inTurnOf = createQueues();

  const settle = perFrame<Arrival>((arrivals) => {
    services.inboundMessages.flush();
    ledger.settle(arrivals.map(({ delivery }) => delivery));
    for (const arrival of arrivals) {
      retries.settle(arrival);
      services.receipts.settle(arrival.senderDid, deliveryIdOf(arrival.delivery));
    }
  });

  const isUnwanted = (did: Did) => isBlocked(store.get().blockedPeers, did);

  /** Handles data that apps exchange by themselves, and that must never be shown as a message. */
  async function takePayload(text: string, arrival: Arrival): Promise<boolean> {
    const isTagged = text.startsWith('__hv:') && !text.startsWith(ENVELOPE_PREFIX);
    const kind = isTagged ? text.split(':', 2)[1] : payloadKind(text);
    if (!isTagged && !kind?.startsWith('device_sync_') && !GROUP_PAYLOADS.includes(kind)) return false;
    const { groupPayload } = services.features.inbound;
    if (groupPayload && GROUP_PAYLOADS.includes(kind)) await groupPayload(text, arrival);
    else warn('nobody takes a payload of kind:', kind, arrival.senderDid);
    return true;
  }

  /** Adds people who write to the user to the chat list. Members of shared groups who only send keys are not added. */
  function noteWriter({ senderDid, fromMe }: Arrival) {
    if (fromMe || !isPersonDid(senderDid) || findContact(store.get().contacts, senderDid)) return;
    // Strangers cannot name themselves. The directory's name is used if the user once exchanged a friend request with them.
    const known = friendGraceOf(senderDid) !== undefined ? services.quorIdService.lookupProfile(senderDid) : null;
    const name = known?.nickname ?? store.get().nicknames[senderDid];
    store.set('contacts', (all) => addUnconfirmed(all, senderDid, name && strangerName(name)));
  }

  /** Handlers for decrypted texts, tried in this order until one of them returns true. */
  const textHandlers: readonly ((text: string, arrival: Arrival) => boolean | Promise<boolean>)[] = [
    (text, arrival) => services.features.inbound.filePacket?.(text, arrival) ?? false,
    (text, arrival) => services.inboundControls(text, arrival),
    (text, arrival) => services.features.inbound.ownDevices?.(text, arrival) ?? false,
    takePayload,
    (text, arrival) => {
      noteWriter(arrival);
      services.inboundMessages.add(text, arrival);
      return true;
    },
  ];

  async function takeOpened({ text, isSessionReset, shouldRepublishBundle }: DecryptResult, arrival: Arrival) {
    const { senderDid } = arrival;
    // Messages of blocked people are decrypted before they are dropped, so that the session still works after an unblocking.
    if (isUnwanted(senderDid) && !isAcceptedFromBlocked(text)) return services.inboundMessages.refuse(text, arrival);
    services.sessionRecovery.recordSuccess(senderDid);
    noteWriterKnowsSession(senderDid, arrival.relayedAt);
    if (shouldRepublishBundle) services.ownKeys.renew();
    if (isSessionReset) return services.sessionRecovery.peerRenewedSession(senderDid, text);
    for (const handle of textHandlers) if (await handle(text, arrival)) return;
  }

  /**
   * Handles a session reset that a friend with a new phone sent to a former device of this account. The chats are here now, so this
   * device sends the friend the missing messages. The reset can arrive again, because it stays at the gateway for other devices.
   */
  async function handleFormerReset(arrival: Arrival) {
    const { delivery, senderDid } = arrival;
    const id = deliveryIdOf(delivery);
    if (isHandledReset(id)) return;
    await retries.withRetries(arrival, () =>
      services.sessionRecovery.peerRenewedSession(senderDid, DEVICE_TRANSFER_REASON),
    );
    noteHandledReset(id);
  }

  /** Handles an envelope that the crypto worker cannot decrypt. It stays at the gateway if another device may be able to. */
  async function settleUnreadable(arrival: Arrival, error: unknown) {
    const { delivery, senderDid, fromMe, relayedAt } = arrival;
    if (isDuplicateCryptoError(error)) return settle.add(arrival);
    warn('decrypt message failed', error);
    // Counts the envelope at once, because the new session that is awaited below may have to wait for the user to touch this device.
    const standing = standingOf(store.get(), senderDid);
    services.undecryptedEnvelopes.add(standing === 'friend' ? senderDid : standing, delivery);
    // If the user's other device is connected, it receives the envelope, so receipts may cover it.
    const hasArrived = () => services.receipts.settle(senderDid, deliveryIdOf(delivery));
    if (services.otherDevice.isOnline()) hasArrived();
    const { notify, call_id, service, type } = delivery.envelope as CipherEnvelope;
    const isText = notify !== false && !call_id;
    // Only contacts: strangers could otherwise displace the edits and unsendings that are noted for others.
    if (notify === false && service && type !== 'SESSION_RESET' && findContact(store.get().contacts, senderDid))
      noteLostChange(senderDid, relayedAt, delivery.is_doubted);
    if (notify !== false && !fromMe && !isUnwanted(senderDid)) void showElsewhereNotice(deps, arrival);
    const comesAgain = () => services.sessionRecovery.recordFailure(senderDid, error, relayedAt, isText);
    const isLost = isUnwanted(senderDid) || (!fromMe && (await comesAgain()));
    if (isLost && delivery.envelope.type === 'SESSION_RESET' && !isUnwanted(senderDid))
      await handleFormerReset(arrival);
    if (isLost && !services.otherDevice.isKnown()) return settle.add(arrival);
    ledger.forget(delivery);
    if (isLost) hasArrived();
  }

  /**
   * Group payloads wait for the log of their group, and signals about a message wait for earlier deliveries of its author. They leave
   * the queue of their sender for one of their own, so they only hold up deliveries that wait for the same.
   */
  function ownQueueOf(text: string, arrival: Arrival): { name: string; isReady?: Promise<unknown> } | undefined {
    if (GROUP_PAYLOADS.includes(payloadKind(text))) return { name: GROUP_PAYLOAD_QUEUE };
    const control = parsePeerControl(text);
    const behind = services.deliveryQueue.behindAuthor(control, arrival);
    // Moments signals run in parallel, because they carry their own order and are stored together.
    if (control?.kind === 'moments') return { name: deliveryIdOf(arrival.delivery), isReady: behind?.isRead };
    return behind && { name: behind.author, isReady: behind.isRead };
  }

  async function takeMessage(arrival: Arrival): Promise<void> {
    const { delivery, senderDid } = arrival;
    /** Retries a step of the processing. No receipt covers this message until the step succeeds. */
    const step = <T>(attempt: () => Promise<T>) =>
      retries.withRetries(
        arrival,
        async () => {
          try {
            return await attempt();
          } catch (error) {
            services.receipts.miss(senderDid, deliveryIdOf(delivery));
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
        await step(() => takeOpened(opened, arrival));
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

  /** The handler for each type of envelope. One that returns false leaves the delivery at the gateway. */
  const takeByType: Record<RelayEnvelope['type'] | 'CHAT', (arrival: Arrival) => Promise<unknown>> = {
    MESSAGE: takeMessage,
    PREKEY_MESSAGE: takeMessage,
    SESSION_RESET: takeMessage,
    async GROUP_FANOUT(arrival) {
      const { groupFanout } = services.features.inbound;
      const { envelope } = arrival.delivery;
      // Only the ciphertext proves for which group a message was encrypted.
      const provenGroup = readText(readFields(envelope.sk)?.group_id);
      if (!sameDid(readText(envelope.group_id), provenGroup))
        warn('rejecting GROUP_FANOUT group mismatch:', arrival.senderDid);
      else if (groupFanout) {
        // The key for this message may be in a payload that the sender sent just before.
        const aboutGroups = () => inTurnOf(`${arrival.senderDid} ${GROUP_PAYLOAD_QUEUE}`, async () => {});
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
    /** An earlier protocol sent unencrypted messages in `CHAT` envelopes. */
    async CHAT({ senderDid }) {
      warn('rejected unencrypted legacy CHAT envelope from:', senderDid);
    },
  };

  const senderOf = ({ envelope }: InboundDelivery) => normalizeDid(readDid(envelope.sender_did) ?? '');
  const inLane: InboundDispatcher = (delivery) =>
    services.deliveryQueue.add(deliveryIdOf(delivery), senderOf(delivery), () => take(delivery));

  async function take(delivery: InboundDelivery): Promise<void> {
    if (!ledger.admit(delivery)) return;
    const { envelope } = delivery;
    // Message ids and ages depend on this time, so a gateway may not name one in the future. Only while this device's clock is
    // uncorrected, the gateway's time is trusted.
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
      if (retries.giveUp(arrival)) void inLane(delivery);
    };
    try {
      const take = senderDid && Object.hasOwn(takeByType, envelope.type) ? takeByType[envelope.type] : undefined;
      if ((await take?.(arrival)) === false) ledger.forget(delivery);
      // Every device of the user can read a friend request. It stays at the gateway until the user touches this device, so that the
      // device in use gets it, too.
      else if (envelope.type === 'FRIEND_REQUEST')
        void services.otherDevice.whenInUse().then(() => settle.add(arrival));
      else settle.add(arrival);
    } catch (error) {
      if (error instanceof UndecryptableError) return void settleUnreadable(arrival, error.cause).catch(leaveAtGateway);
      leaveAtGateway(error);
    }
  }

  return inLane;
}

declare module '../../foundation/app' {
  interface Services {
    inboundDispatcher: InboundDispatcher;
  }
}
