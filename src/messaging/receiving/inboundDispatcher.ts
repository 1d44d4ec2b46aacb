/**
 * The one way in for everything that reaches this device: from the gateway, from what came by push while the app was closed,
 * and over direct links.
 */

import type { DecryptResult } from '../../crypto/actions';
import { costOf } from '../../crypto/CryptoError';
import type { SharedClock } from '../../foundation/clock';
import { isPersonDid, normalizeDid, sameDid } from '../../foundation/did';
import { strangerName } from '../../foundation/displayNames';
import type { Rooms } from '../../foundation/features';
import { createQueues } from '../../foundation/queues';
import { numberInRange, parseFields, readDid, readFields, readText } from '../../foundation/readers';
import type { CipherEnvelope, Did } from '../../foundation/records';
import type { InboundDelivery, RelayEnvelope } from '../../gateway/wire';
import { parsePeerControl } from '../../protocol/controlMessage';
import { KEY_TAGS, LETTER_TAGS } from '../../protocol/groups/groupPayloads';
import { ENVELOPE_PREFIX } from '../../protocol/messageEnvelope';
import type { Arrival } from '../arrival';
import { findContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { friendGraceOf, parseFriendRequestEnvelope } from '../contacts/friendRequests';
import { createInboundFriendRequests, type InboundFriendRequestsDeps } from '../contacts/inboundFriendRequests';
import { addUnconfirmed } from '../contacts/isConfirmedPeer';
import { rankOf, standingOf } from '../contacts/standing';
import { kindOf } from '../controlKinds';
import { noteHeardHere, noteLostChange } from '../formerTexts';
import { latestTime } from '../messageClock';
import { perFrame } from '../perFrame';
import type { Session } from '../session';
import { deliveryIdOf } from './deliveryDedup';
import { createDeliveryLedger, type DeliveryLedgerDeps } from './deliveryLedger';
import { isFormerReset, noteFormerReset } from './formerResets';
import type { InboundControls } from './inboundControls';
import type { InboundMessages } from './inboundMessages';
import type { MailLanes } from './mailLanes';
import { noteElsewhere } from './noteElsewhere';
import type { OtherDevice } from './otherDevice';
import type { OwnKeys } from './ownKeys';
import type { Receipts } from './receipts';
import { createSecondTries, type SecondTriesDeps } from './secondTries';
import { isDuplicateCryptoError, isUnreadableError, OTHER_DEVICE, type SessionRecovery } from './sessionRecovery';
import type { UnreadMail } from './unreadMail';

/**
 * People write these to one another for their groups: keys, and what a gateway had dropped. The last one
 * belongs to the protocol, though this app never writes it.
 */
const GROUP_MAIL: readonly unknown[] = [...KEY_TAGS, 'group_missed', 'group_sk_response'];
const GROUP_PAYLOADS: readonly unknown[] = [...LETTER_TAGS, 'group_sk_response', 'group_unsupported'];
const payloadKind = (text: string) => (text.startsWith('{') ? readText(parseFields(text)?.kind) : undefined);

/** Whoever is blocked is read in groups that both belong to, and where they take something back. */
function isTakenFromAll(text: string): boolean {
  const control = parsePeerControl(text);
  if (!control || control.kind === 'refused') return GROUP_MAIL.includes(payloadKind(text));
  return control.kind === 'receipt' ? control.groupId !== undefined : Boolean(kindOf(control).takesBack?.(control));
}

/** What one person sent about groups. */
const ABOUT_GROUPS = 'groups';

type Deps = InboundFriendRequestsDeps &
  DeliveryLedgerDeps &
  SecondTriesDeps & {
    clock: Pick<SharedClock, 'isKnown'>;
    services: {
      features: Pick<Rooms, 'inbound'>;
      inboundControls: InboundControls;
      inboundMessages: Pick<InboundMessages, 'add' | 'flush' | 'refuse'>;
      session: {
        crypto: Pick<Session['crypto'], 'decrypt'>;
      } | null;
      mailLanes: Pick<MailLanes, 'add' | 'behindAuthor' | 'charge'>;
      otherDevice: Pick<OtherDevice, 'isKnown' | 'isThere' | 'whenInHand' | 'whenThere' | 'hasRenewedSince'>;
      ownKeys: Pick<OwnKeys, 'renew'>;
      receipts: Pick<Receipts, 'miss' | 'letPass' | 'settle'>;
      sessionRecovery: Pick<SessionRecovery, 'recordSuccess' | 'recordFailure' | 'peerRenewedSession'>;
      unreadMail: Pick<UnreadMail, 'add'>;
    };
  };

/** Resolves when the delivery has been dealt with, whatever came of it. */
export type InboundDispatcher = (delivery: InboundDelivery) => Promise<void>;

/** What the crypto worker says of the message itself, as `cause`: it was read before, or never will be. */
class Unreadable extends Error {}
const mayPass = (error: unknown) => !(error instanceof Unreadable);

const warn = (event: string, ...details: unknown[]) => console.warn(`[InboundDispatcher] ${event}`, ...details);

export function createInboundDispatcher(deps: Deps): InboundDispatcher {
  const { store, services, now, clock } = deps;
  const ledger = createDeliveryLedger(deps);
  const secondTries = createSecondTries(deps);
  const handleFriendRequest = createInboundFriendRequests(deps);
  const inTurnOf = createQueues();

  const settle = perFrame<Arrival>((arrivals) => {
    services.inboundMessages.flush();
    ledger.settle(arrivals.map(({ delivery }) => delivery));
    for (const arrival of arrivals) {
      secondTries.settle(arrival);
      services.receipts.settle(arrival.senderDid, deliveryIdOf(arrival.delivery));
    }
  });

  const isUnwanted = (did: Did) => isBlocked(store.get().blockedPeers, did);

  /** What people's devices exchange by themselves. Nobody could read it as a message. */
  async function takePayload(text: string, arrival: Arrival): Promise<boolean> {
    const isTagged = text.startsWith('__hv:') && !text.startsWith(ENVELOPE_PREFIX);
    const kind = isTagged ? text.split(':', 2)[1] : payloadKind(text);
    if (!isTagged && !kind?.startsWith('device_sync_') && !GROUP_PAYLOADS.includes(kind)) return false;
    const { groupPayload } = services.features.inbound;
    if (groupPayload && GROUP_PAYLOADS.includes(kind)) await groupPayload(text, arrival);
    else warn('nobody takes a payload of kind:', kind, arrival.senderDid);
    return true;
  }

  /** Whoever writes to the user gets a row in the chat list. Members of a shared group, who send no more than keys, do not. */
  function noteWriter({ senderDid, fromMe }: Arrival) {
    if (fromMe || !isPersonDid(senderDid) || findContact(store.get().contacts, senderDid)) return;
    // Strangers cannot name themselves, though the directory told their names when they asked to be friends.
    const known = friendGraceOf(senderDid) !== undefined ? services.quorIdService.lookupProfile(senderDid) : null;
    const name = known?.nickname ?? store.get().nicknames[senderDid];
    store.set('contacts', (all) => addUnconfirmed(all, senderDid, name && strangerName(name)));
  }

  /** Asked in turn; the first that takes the text ends the search. */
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
    // Decrypted all the same: the session stays in step for the day they are unblocked.
    if (isUnwanted(senderDid) && !isTakenFromAll(text)) return services.inboundMessages.refuse(text, arrival);
    services.sessionRecovery.recordSuccess(senderDid);
    noteHeardHere(senderDid, arrival.relayedAt);
    if (shouldRepublishBundle) services.ownKeys.renew();
    if (isSessionReset) return services.sessionRecovery.peerRenewedSession(senderDid, text);
    for (const handle of textHandlers) if (await handle(text, arrival)) return;
  }

  /**
   * Somebody with a new phone has said so to the device from which this account came: what they lack stands in its chats, which are
   * here now. Another device may yet have to read it, so it can come again.
   */
  async function takeFormerReset(arrival: Arrival) {
    const { delivery, senderDid } = arrival;
    const id = deliveryIdOf(delivery);
    if (isFormerReset(id)) return;
    await secondTries.patiently(arrival, () => services.sessionRecovery.peerRenewedSession(senderDid, OTHER_DEVICE));
    noteFormerReset(id);
  }

  /**
   * Only what the crypto worker says of the message itself tells anything about the session. Another device may be able to read
   * what this one cannot: for that one it stays at the gateway.
   */
  async function settleUnreadable(arrival: Arrival, error: unknown) {
    const { delivery, senderDid, fromMe, relayedAt } = arrival;
    if (isDuplicateCryptoError(error)) return settle.add(arrival);
    warn('decrypt message failed', error);
    // Before anything is waited for, because a new session may have to wait until the user touches this device.
    const standing = standingOf(store.get(), senderDid);
    services.unreadMail.add(standing === 'friend' ? senderDid : standing, delivery);
    // It has arrived, if not here.
    const hasArrived = () => services.receipts.settle(senderDid, deliveryIdOf(delivery));
    if (services.otherDevice.isThere()) hasArrived();
    const { notify, call_id, service, type } = delivery.envelope as CipherEnvelope;
    const isText = notify !== false && !call_id;
    // Strangers could crowd out what is noted of the others.
    if (notify === false && service && type !== 'SESSION_RESET' && findContact(store.get().contacts, senderDid))
      noteLostChange(senderDid, relayedAt, delivery.is_doubted);
    if (notify !== false && !fromMe && !isUnwanted(senderDid)) void noteElsewhere(deps, arrival);
    const comesAgain = () => services.sessionRecovery.recordFailure(senderDid, error, relayedAt, isText);
    const isLost = isUnwanted(senderDid) || (!fromMe && (await comesAgain()));
    if (isLost && delivery.envelope.type === 'SESSION_RESET' && !isUnwanted(senderDid)) await takeFormerReset(arrival);
    if (isLost && !services.otherDevice.isKnown()) return settle.add(arrival);
    ledger.forget(delivery);
    if (isLost) hasArrived();
  }

  /**
   * What has to wait for something of its own leaves the turn of its sender, and holds up nothing but what waits for the same: groups
   * for their logs, and what speaks of somebody's message for whatever that person sent before.
   */
  function waitsAside(text: string, arrival: Arrival): { name: string; isReady?: Promise<unknown> } | undefined {
    if (GROUP_PAYLOADS.includes(payloadKind(text))) return { name: ABOUT_GROUPS };
    const control = parsePeerControl(text);
    const behind = services.mailLanes.behindAuthor(control, arrival);
    // They keep their own order, and are stored together.
    if (control?.kind === 'moments') return { name: deliveryIdOf(arrival.delivery), isReady: behind?.isRead };
    return behind && { name: behind.author, isReady: behind.isRead };
  }

  async function takeMessage(arrival: Arrival): Promise<void> {
    const { delivery, senderDid } = arrival;
    /** Until it works, no receipt may cover this message. */
    const step = <T>(attempt: () => Promise<T>) =>
      secondTries.patiently(
        arrival,
        async () => {
          try {
            return await attempt();
          } catch (error) {
            services.receipts.miss(senderDid, deliveryIdOf(delivery));
            throw error;
          }
        },
        mayPass,
      );
    const opening = step(async () => {
      if (!services.session) throw new Error('Not connected');
      const { mailLanes, session } = services;
      try {
        const opened = await session.crypto.decrypt(
          delivery.envelope as CipherEnvelope,
          rankOf(store.get(), senderDid),
        );
        mailLanes.charge(senderDid, opened.tookMs);
        return opened;
      } catch (cause) {
        mailLanes.charge(senderDid, costOf(cause));
        const isFinal = isDuplicateCryptoError(cause) || isUnreadableError(cause);
        throw isFinal ? new Unreadable('decrypt failed', { cause }) : cause;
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
    // Some take longer to decrypt; what one person sent takes effect in the order in which it came.
    const { aside } = await inTurnOf(senderDid, async () => {
      const opened = await opening.catch(() => undefined);
      const wait = opened && waitsAside(opened.text, arrival);
      if (!wait) return { aside: await takeEffect() };
      return {
        aside: inTurnOf(`${senderDid} ${wait.name}`, async () => wait.isReady?.then(takeEffect) ?? takeEffect()),
      };
    });
    await aside;
  }

  /** False for what stays at the gateway. */
  const takeByType: Record<RelayEnvelope['type'] | 'CHAT', (arrival: Arrival) => Promise<unknown>> = {
    MESSAGE: takeMessage,
    PREKEY_MESSAGE: takeMessage,
    SESSION_RESET: takeMessage,
    async GROUP_FANOUT(arrival) {
      const { groupFanout } = services.features.inbound;
      const { envelope } = arrival.delivery;
      // Only the ciphertext proves for which group it was written.
      const provenGroup = readText(readFields(envelope.sk)?.group_id);
      if (!sameDid(readText(envelope.group_id), provenGroup))
        warn('rejecting GROUP_FANOUT group mismatch:', arrival.senderDid);
      else if (groupFanout) {
        // The key may be in what came just before from the same person.
        const aboutGroups = () => inTurnOf(`${arrival.senderDid} ${ABOUT_GROUPS}`, async () => {});
        const earlier = inTurnOf(arrival.senderDid, async () => ({ all: aboutGroups() })).then(({ all }) => all);
        return secondTries.patiently(arrival, async () => groupFanout(envelope, arrival, earlier));
      }
      return warn('dropping a message to a group from:', arrival.senderDid);
    },
    async FRIEND_REQUEST(arrival) {
      const request = parseFriendRequestEnvelope(arrival.delivery.envelope);
      if (request && !isUnwanted(arrival.senderDid))
        await secondTries.patiently(arrival, () => handleFriendRequest(request));
    },
    /** An earlier protocol sent texts like this. */
    async CHAT({ senderDid }) {
      warn('rejected unencrypted legacy CHAT envelope from:', senderDid);
    },
  };

  const senderOf = ({ envelope }: InboundDelivery) => normalizeDid(readDid(envelope.sender_did) ?? '');
  const inLane: InboundDispatcher = (delivery) =>
    services.mailLanes.add(deliveryIdOf(delivery), senderOf(delivery), () => take(delivery));

  async function take(delivery: InboundDelivery): Promise<void> {
    if (!ledger.admit(delivery)) return;
    const { envelope } = delivery;
    // Ids and ages depend on it, so a gateway may not name just any time. It knows better than a clock that it has not corrected.
    const most = clock.isKnown() ? latestTime(now()) : Number.MAX_SAFE_INTEGER;
    const relayedAt = numberInRange(delivery.relayed_at, 1, most) ?? now();
    const senderDid = senderOf(delivery);
    const arrival = {
      delivery,
      senderDid,
      threadDid: senderDid,
      relayedAt,
      fromMe: sameDid(senderDid, store.get().myIdentity?.did),
    };
    const comeAgain = (error: unknown) => {
      warn('a delivery has to come again', error);
      ledger.forget(delivery);
      if (secondTries.giveUp(arrival)) void inLane(delivery);
    };
    try {
      const take = senderDid && Object.hasOwn(takeByType, envelope.type) ? takeByType[envelope.type] : undefined;
      if ((await take?.(arrival)) === false) ledger.forget(delivery);
      // Every device can read it. Until the user has seen it here, it stays at the gateway for the one that they have in hand.
      else if (envelope.type === 'FRIEND_REQUEST')
        void services.otherDevice.whenInHand().then(() => settle.add(arrival));
      else settle.add(arrival);
    } catch (error) {
      if (error instanceof Unreadable) return void settleUnreadable(arrival, error.cause).catch(comeAgain);
      comeAgain(error);
    }
  }

  return inLane;
}

declare module '../../foundation/app' {
  interface Services {
    inboundDispatcher: InboundDispatcher;
  }
}
