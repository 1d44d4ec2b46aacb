/**
 * Checks whether the user may write in a conversation, and whether they write too fast. If so, shows the reason: in the line below the
 * conversation, and for some reasons also as a toast.
 */
import type { Store } from '../../foundation/app';
import type { Contact, Did, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findContact, updateContact } from '../contactList';
import { refusalText } from '../wording/refusal';
import { mayPost } from './mayPost';
import type { SendRateLimiter, SendRefusal } from './sendRateLimiter';

type Deps = {
  store: Store;
  services: {
    session: object | null;
    sendRateLimiter: Pick<SendRateLimiter, 'canSendMessage' | 'recordSentMessage'>;
    toast(text: string): void;
  };
  now(): number;
};

const RATE_LIMIT_TEXTS: Partial<Record<SendRefusal, TextKey>> = {
  duplicate_blocked: 'sendErr.duplicateBlocked',
  outbox_saturated: 'sendErr.outboxSaturated',
};

export function createWriteChecks({ store, services, now }: Deps) {
  /**
   * Shows an error in the line below the open conversation, or removes it. Does nothing if the error belongs to another conversation,
   * because the message there is already marked as failed.
   */
  function showError(did: Did, text: string | null) {
    if (store.get().activeContactDid === did) store.set('sendError', text);
  }

  function refuse(did: Did, text: string, toast = true) {
    if (toast || store.get().activeContactDid !== did) services.toast(text);
    showError(did, text);
  }

  function find(did: Did): { me: Identity; thread: Contact } | null {
    const { myIdentity: me, contacts } = store.get();
    const thread = findContact(contacts, did);
    return me && thread && services.session ? { me, thread } : null;
  }

  const refusalIn = ({ me, thread }: { me: Identity; thread: Contact }) =>
    mayPost(thread, store.get().groups, me.did, now());

  /** Returns the conversation, and takes it out of the archive. If the user may not write there, shows the reason and returns null. */
  function openFor(did: Did): { me: Identity; thread: Contact } | null {
    const found = find(did);
    if (!found) return null;
    const refusal = refusalIn(found);
    if (refusal) {
      refuse(did, refusalText(refusal, now()), refusal.toast);
      return null;
    }
    store.set('contacts', (all) =>
      updateContact(all, did, (contact) => (contact.archived ? { ...contact, archived: false } : contact)),
    );
    return found;
  }

  /**
   * Whether the rate limit allows this message. If the user writes too fast, or the same text twice, shows the reason and returns false.
   */
  function passesRateLimit(did: Did, body: string): boolean {
    const check = services.sendRateLimiter.canSendMessage(did, body, store.get().pendingOutboundCount, now());
    if (check.allowed) {
      services.sendRateLimiter.recordSentMessage(did, body, now());
      return true;
    }
    const why = translate(RATE_LIMIT_TEXTS[check.reason] ?? 'sendErr.rateLimited');
    refuse(did, why);
    // Remove the message about writing too fast as soon as the user may write again.
    setTimeout(() => store.set('sendError', (now) => (now === why ? null : now)), check.retryAfterMs);
    return false;
  }

  return {
    showError,
    refuse,
    find,
    openFor,
    passesRateLimit,

    /** Whether the user may attach something in this conversation. If not, shows the reason. */
    mayAttach(did: Did): boolean {
      const isAi = findContact(store.get().contacts, did)?.isAi;
      if (isAi) refuse(did, translate('sendErr.aiNoAttach'));
      if (isAi || !openFor(did)) return false;
      showError(did, null);
      return true;
    },

    /** Returns the reason why the user may not write in this conversation right now, or undefined. */
    whyNot(did: Did): string | undefined {
      const found = find(did);
      const refusal = found && refusalIn(found);
      return refusal ? refusalText(refusal, now()) : undefined;
    },
  };
}
