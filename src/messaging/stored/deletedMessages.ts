/**
 * What the user deleted lately. Another tab may still hold it and have it stored again, the page may be closed before it is gone
 * from the disk, and the gateway may bring once more what had just come.
 */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { normalizeDid } from '../../foundation/did';
import { readList, readWhole } from '../../foundation/readers';
import type { Conversations, Did, MessageId } from '../../foundation/records';
import { byNormalDid } from './storedMap';

const DELETED_KEY: LocalKey = 'halvex_deleted_messages_v1';
/** Of each conversation. Older ones are gone everywhere but in backups: for these the last of them is kept, as a negative number. */
const REMEMBERED = 50;

type Thread = Conversations[Did];

export function createDeletedMessages() {
  const byDid = new Map<Did, Set<MessageId>>();

  /** Those of other pages too. */
  function load() {
    const stored = byNormalDid(readLocalJson(DELETED_KEY), (ids) =>
      readList(ids, REMEMBERED + 1, (id) => readWhole(id)),
    );
    for (const [did, ids] of Object.entries(stored)) byDid.set(did, new Set([...(byDid.get(did) ?? []), ...ids]));
  }

  /** Not remembered one by one any more: whatever stands up to this one was deleted, too. */
  const forgottenUpTo = (ids: ReadonlySet<MessageId>) => -Math.min(0, ...ids);

  function omit<T extends Thread | undefined>(did: Did, thread: T): T | Thread {
    const ids = byDid.get(did);
    return ids && thread?.some(({ id }) => ids.has(id)) ? thread.filter(({ id }) => !ids.has(id)) : thread;
  }

  return {
    omit,

    omitAll(conversations: Conversations): Conversations {
      load();
      return Object.fromEntries(Object.entries(conversations).map(([did, thread]) => [did, omit(did, thread)]));
    },

    /** Of messages from a backup those that the user has not deleted since. */
    omitRestored(did: Did, messages: Thread): Thread {
      load();
      const ids = byDid.get(normalizeDid(did));
      if (!ids) return messages;
      const end = forgottenUpTo(ids);
      return messages.filter(({ id }) => id > end && !ids.has(id));
    },

    add(did: Did, ids: readonly MessageId[]): void {
      load();
      const key = normalizeDid(did);
      byDid.set(key, new Set([...(byDid.get(key) ?? []), ...ids]));
      const newest = [...byDid].map(([did, ids]) => {
        const all = [...ids].filter((id) => id > 0);
        const end = Math.max(forgottenUpTo(ids), ...all.slice(0, -REMEMBERED));
        return [did, [...(end ? [-end] : []), ...all.slice(-REMEMBERED)]];
      });
      writeLocalJson(DELETED_KEY, Object.fromEntries(newest));
    },

    /** For the next account. */
    clear: (): void => byDid.clear(),
  };
}
