/** Encrypts outbox entries, either for one person or for all present members of a group. */
import type { Store } from '../../foundation/app';
import { isChannelDid } from '../../foundation/did';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { ExtensionPoints } from '../../foundation/features';
import type { Accepted } from '../../gateway/connectionRequest';
import type { RelayEnvelope } from '../../gateway/wire';
import { decodeEnvelope, withSendingDetails } from '../../protocol/messageEnvelope';
import { findContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { messagesOf } from '../conversations';
import { previousMessageId } from '../messageGaps';
import { placeOf, sendingDetailsOf } from '../messageOrder';
import { sharedIdOf } from '../messageReducers';
import type { Session } from '../session';
import { refusalText } from '../wording/refusal';
import type { MessageOutboxEntry } from './entryState';
import { mayPost } from './mayPost';
import { mustArrive } from './waitingSignals';

type Deps = {
  store: Store;
  services: {
    session: {
      crypto: Pick<Session['crypto'], 'encrypt'>;
      gateway: Pick<Session['gateway'], 'sendEnvelopeAndWait' | 'sendFanoutAndWait'>;
    } | null;
    features: Pick<ExtensionPoints, 'outbound'>;
  };
  now(): number;
};

type EntryToSend = Pick<MessageOutboxEntry, 'id' | 'conversationId' | 'text' | 'notify' | 'leftAt' | 'isAgain'>;

export function createSealing({ store, services, now }: Deps) {
  /**
   * Adds to a message what its readers need: its place in the conversation, when it was first sent, and which message the user had sent
   * before it, so that the readers notice if that one is missing.
   */
  function addSendingDetails({ id, conversationId: did, text, notify, leftAt = id, isAgain }: EntryToSend) {
    const sharedId = notify === false ? undefined : decodeEnvelope(text).id;
    if (sharedId === undefined) return text;
    const own = messagesOf(store.get().conversations, did).filter(({ isSelf, isSystem }) => isSelf && !isSystem);
    const row = own.find((one) => sharedIdOf(one) === sharedId);
    const place = placeOf(id, leftAt);
    const details = row?.takenAt
      ? // If a later edit of this message still waits, readers must not see the message as edited yet.
        sendingDetailsOf(row.text === text ? row : { ...row, isEdited: undefined })
      : { place: place === sharedId ? undefined : place, takenAt: isAgain && leftAt };
    return withSendingDetails(text, { ...details, former: previousMessageId(did, sharedId, own) });
  }

  /**
   * Throws if the user may no longer write in this conversation, for example because the user was muted in a group while the message
   * waited.
   */
  function assertMayPost({ conversationId: did, notify }: MessageOutboxEntry) {
    const { contacts, groups, myIdentity: me } = store.get();
    const thread = findContact(contacts, did);
    const refusal = notify !== false && thread && me && mayPost(thread, groups, me.did, now());
    if (refusal) throw new Error(refusalText(refusal, now()));
  }

  return {
    addSendingDetails,

    /** Encrypts an outbox entry. Returns the envelope, and a function that gives it to the gateway. */
    async seal(entry: MessageOutboxEntry): Promise<{ envelope?: RelayEnvelope; giveToGateway(): Promise<Accepted> }> {
      const { session, features } = services;
      const { groups } = features.outbound;
      if (!session) throw new Error('Not connected');
      const { crypto, gateway } = session;
      const { conversationId: did, text, state } = entry;
      const sealedBefore = state.name === 'sealed' ? state.envelope : undefined;
      const id = state.name === 'asking' ? state.envelopeId : undefined;
      const notify = entry.notify !== false;
      const service = mustArrive(entry) && { service: true as const };
      if (entry.isGroup) {
        if (!groups) throw new Error('Groups are not available');
        assertMayPost(entry);
        const mentionedDids = decodeEnvelope(text).mentions;
        const options = { notify, ...service, mentionedDids, earlierEnvelope: sealedBefore, id };
        const { recipients, fanout } = await groups.buildGroupFanout(did, addSendingDetails(entry), options);
        // Check again whether the user may write: the group's log was read meanwhile, and may say that they were muted.
        assertMayPost(entry);
        return { envelope: fanout, giveToGateway: () => gateway.sendFanoutAndWait(recipients, fanout) };
      }
      // A channel contains the user's own notes, which are never sent. This one is still in the outbox because the page was closed before
      // it could remove it.
      if (isChannelDid(did)) return { giveToGateway: async () => true };
      if (!service && isBlocked(store.get().blockedPeers, did)) throw new ErrorForUser('sendErr.blocked');
      const envelope = sealedBefore ?? {
        ...(await crypto.encrypt(did, addSendingDetails(entry), undefined, id)),
        notify,
        ...service,
      };
      return { envelope, giveToGateway: () => gateway.sendEnvelopeAndWait(envelope) };
    },
  };
}
export type Sealing = ReturnType<typeof createSealing>;
