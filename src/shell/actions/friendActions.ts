/** Asking somebody to be a friend, and answering. Requests travel in the clear: there is no session between strangers. */
import type { Services, Store } from '../../foundation/app';
import { parseContactInput } from '../../foundation/contactInput';
import { didShortCode, isPersonDid, normalizeDid, sameDid } from '../../foundation/did';
import type { Did, FriendRequest, PrekeyBundle } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { ensureContact, findContact, updateContact } from '../../messaging/contactList';
import { isBlocked, unblockPeer } from '../../messaging/contacts/blocklist';
import {
  buildFriendRequestEnvelope,
  type FriendRequestAction,
  markFriendGrace,
  removeFriendRequest,
  upsertFriendRequest,
} from '../../messaging/contacts/friendRequests';
import { ownQuorId } from '../ownQuorId';

export type FriendActions = ReturnType<typeof createFriendActions>;

declare module '../../foundation/app' {
  interface Services {
    friendActions: FriendActions;
  }
}

type Deps = {
  store: Store;
  services: Pick<Services, 'session' | 'quorIdService' | 'accountVault' | 'overlays' | 'toast' | 'threads'>;
};

export function createFriendActions({ store, services }: Deps) {
  const codeName = (did: Did) => translate('groupSys.userFallback', { code: didShortCode(did).slice(0, 6) });

  /** True once the gateway has it. */
  async function relay(action: FriendRequestAction, recipientDid: Did): Promise<boolean> {
    const { session } = services;
    if (!session) return false;
    const bundle: PrekeyBundle | undefined =
      action === 'decline'
        ? undefined
        : await session.crypto.publicBundle().then(
            (own) => own.bundle,
            () => undefined,
          );
    const { myIdentity, myAvatar } = store.get();
    if (!myIdentity) return false;
    const envelope = buildFriendRequestEnvelope({
      action,
      senderDid: myIdentity.did,
      recipientDid,
      nickname: myIdentity.nickname,
      avatarEmoji: myAvatar,
      quorId: action === 'decline' ? undefined : ownQuorId(services, myIdentity.did),
      bundle,
    });
    return session.gateway.deliverEnvelope(envelope);
  }

  /** A request that the gateway does not have yet is marked, and so survives a reload. */
  const markSent = (did: Did, sent: boolean) =>
    store.set('friendReqs', (requests) =>
      requests.map((request) =>
        request.direction === 'out' && sameDid(request.did, did) && Boolean(request.unsent) === sent
          ? { ...request, unsent: sent ? undefined : true }
          : request,
      ),
    );

  async function findByHandle(quorId: string, myDid: Did): Promise<{ did: Did; name: string } | null> {
    const found = await services.quorIdService.findUserRemote(quorId, myDid, ownQuorId(services, myDid));
    return found.did ? { did: found.did, name: found.nickname || `@${quorId}` } : null;
  }

  async function sendFriendRequest(input: string, displayName?: string): Promise<void> {
    const { myIdentity } = store.get();
    if (!myIdentity) return;
    const parsed = parseContactInput(input) ?? { did: normalizeDid(input) };
    const found = parsed.did || !parsed.quorId ? null : await findByHandle(parsed.quorId, myIdentity.did);
    const did = normalizeDid(parsed.did || found?.did || '');
    if (!isPersonDid(did)) return services.toast(translate('addFriend.notFound'));
    if (sameDid(did, myIdentity.did)) return services.toast(translate('addFriend.self'));
    markFriendGrace(did);

    const { contacts, blockedPeers } = store.get();
    const contact = findContact(contacts, did);
    if (contact && !contact.isAi && !contact.unconfirmed) return services.threads.openThread(did);
    if (isBlocked(blockedPeers, did)) {
      const title = translate('confirm.unblockToAdd');
      if (!(await services.overlays.confirm({ title, confirmLabel: translate('common.confirm') }))) return;
      store.set('blockedPeers', (blocked) => unblockPeer(blocked, did));
    }

    const request: FriendRequest = {
      did,
      name: (displayName || parsed.name || found?.name || '').trim() || codeName(did),
      avatarEmoji: '🙂',
      quorId: parsed.quorId || services.quorIdService.lookupQuorIdByDid(did) || undefined,
      direction: 'out',
      status: 'pending',
      ts: Date.now(),
      unsent: true,
    };
    store.set('friendReqs', (requests) => upsertFriendRequest(requests, request));
    store.set('showFriendReqs', true);
    services.session?.gateway.requestOnlinePeers();
    if (!services.session?.gateway.isReady()) return services.toast(translate('toast.friendQueued'));
    const sent = await relay('req', did);
    if (sent) markSent(did, true);
    services.toast(translate(sent ? 'toast.friendSent' : 'toast.friendRetry'));
  }

  /** Everything that this person asked, or was asked, is settled. */
  const settle = (did: Did) => store.set('friendReqs', (requests) => removeFriendRequest(requests, did));

  return {
    sendFriendRequest,

    /** After each login: the requests that waited for it. */
    async sendWaitingRequests(): Promise<void> {
      for (const { did, direction, unsent } of store.get().friendReqs)
        if (direction === 'out' && unsent && (await relay('req', did))) markSent(did, true);
    },

    async acceptFriend(did: Did): Promise<void> {
      if (!store.get().myIdentity) return;
      markFriendGrace(did);
      const request = store.get().friendReqs.find((one) => one.direction === 'in' && sameDid(one.did, did));
      // The row that a stranger's message made becomes a friend's.
      store.set('contacts', (contacts) =>
        updateContact(
          ensureContact(contacts, did, request?.name || codeName(did), request?.avatarEmoji),
          did,
          ({ unconfirmed: _, ...contact }) => contact,
        ),
      );
      services.threads.openThread(did);
      const sent =
        (await relay('accept', did)) ||
        ((await services.session?.gateway.waitForAuth(10_000)) && (await relay('accept', did)));
      if (!sent) return services.toast(translate('toast.friendRetry'));
      settle(did);
      services.toast(translate('toast.friendAccepted'));
    },

    async declineFriend(did: Did): Promise<void> {
      if (!store.get().myIdentity) return;
      settle(did);
      await relay('decline', did);
    },
  };
}
