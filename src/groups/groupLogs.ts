/** All groups as their logs define them, with the user's own changes that are not in the logs yet. */
import { createTabChannel } from '../device/tabChannel';
import { randomHex } from '../foundation/bytes';
import { isGroupDid, normalizeDid, sameDid } from '../foundation/did';
import type { GroupId, GroupRecord } from '../foundation/records';
import { retryUntilDone } from '../foundation/retryUntilDone';
import { onWindowEvent } from '../foundation/windowEvents';
import { findContact, findGroup, upsertGroupContact } from '../messaging/contactList';
import { blockedSince } from '../messaging/contacts/blocklist';
import { isConfirmedPeer } from '../messaging/contacts/isConfirmedPeer';
import { placeRows } from '../messaging/placeMessages';
import type { KnownPeople } from '../messaging/stored/contactStore';
import { systemRow } from '../messaging/systemRow';
import { wasMuted } from '../protocol/groups/applyCommit';
import type { GroupChange } from '../protocol/groups/groupChange';
import { committedLink, createInviteLink, groupIdOf } from '../protocol/groups/groupId';
import type { Verdict } from '../protocol/groups/reduceGroup';
import { addedBy, removedBy } from '../protocol/groups/revocations';
import { emptyFormerNotices } from './formerNotices';
import type { GroupDeps, GroupLogs } from './groupServices';
import { createGroupEntries } from './logs/groupEntries';
import {
  departedAt,
  type GroupEntry,
  hasLeft,
  isActive,
  isHidden,
  isIn,
  isUnanswered,
  leavesSince,
  loggedRecord,
  needsUpdate,
  newEntry,
  withLink,
  withOwnChange,
  withTimer,
} from './logs/groupEntry';
import { createLogReader } from './logs/logReader';
import {
  beginEntry,
  forgetEntry,
  hasWithdrawn,
  isAwaited,
  isTooLong,
  isUnwanted,
  withdrawnEntry,
  withFailedRequest,
  withLeave,
} from './logs/standing';

/**
 * Limits the groups to which one stranger can add the user, because each group takes a row in the chat list, and its log is read after
 * every login.
 */
const MAX_GROUPS_SHOWN_PER_STRANGER_UNTIL_USER_WRITES_THERE = 20;
/**
 * The app asks the user before it loads the very long log of a stranger's group. It asks about no more groups than this at the same time.
 */
const MAX_LONG_GROUP_LOGS_AWAITING_USER_CONSENT = 5;

/** Messages between the tabs of one account. `read`: the groups whose logs the leading tab has read to the end on its connection. */
type TabMessage = { changed: GroupId } | { read: GroupId[] } | { isNew: true } | { asks: true };

export function createGroupLogs(deps: GroupDeps): GroupLogs {
  const { store, services, now, nextMessageId } = deps;
  const { post: say, join } = createTabChannel<TabMessage>(() => `halvex-groups-v1:${services.session!.identity.did}`);
  const leads = () => store.get().isCryptoLeader;
  const entries = createGroupEntries({
    ...deps,
    written: (id) => say({ changed: id }),
    noted: (id) => isOver(id) && reader.releaseWaiting(id),
  });

  const reader = createLogReader({
    ...deps,
    entries,
    taken(id) {
      if (reader.hasRead(id)) say({ read: [id] });
      leaveSoon(id);
      void askAboutLong(id).catch(console.error);
    },
  });

  /** Whether this group's log is not read any more: the user has left the group, or has not agreed to load its very long log. */
  const isOver = (id: GroupId): boolean => {
    const entry = entries.get(id);
    return !entry || !isActive(entry);
  };

  function hasRead(groupId: GroupId): boolean {
    const id = normalizeDid(groupId);
    return reader.hasRead(id) || isOver(id);
  }

  /**
   * Groups that this device no longer stores, and whose logs this app is too old to read. This list is only kept in memory, because
   * strangers can mention any number of such groups.
   */
  const forgottenOutdated = new Set<GroupId>();
  function mustUpdate(groupId: GroupId): boolean {
    const entry = entries.get(groupId);
    return entry ? needsUpdate(entry) : forgottenOutdated.has(normalizeDid(groupId));
  }

  const whenRead = (groupId: GroupId): Promise<void> =>
    hasRead(groupId) || mustUpdate(groupId) ? Promise.resolve() : reader.nextReading(normalizeDid(groupId));

  async function onTabMessage(told: TabMessage) {
    if ('changed' in told) {
      await entries.reread(told.changed);
      if (!leads()) return;
      if (!reader.hasRead(told.changed)) reader.ask(told.changed);
      reader.commitDue(told.changed);
    } else if ('asks' in told) {
      if (leads()) say({ read: reader.allRead() });
    } else if (!leads()) {
      if ('isNew' in told) reader.forgetConnection();
      else for (const id of told.read) reader.isRead(id);
    }
  }

  /**
   * Makes a change of a group on the user's behalf. Whether the user may make it is checked with the stored group, because another tab
   * may have changed the group.
   */
  async function change(groupId: GroupId, own: GroupChange, start?: GroupEntry): Promise<Verdict> {
    const [rowId, byName] = [nextMessageId(), store.get().myIdentity?.nickname ?? ''];
    let verdict: Verdict = 'refused';
    const id = normalizeDid(groupId);
    await entries.update(id, (stored) => {
      const entry = stored ?? start;
      if (!entry) return stored;
      const next = withOwnChange(entry, { change: own, byName, at: now(), rowId }, entries.me());
      verdict = next.verdict;
      return typeof verdict === 'string' ? stored : next.entry;
    });
    // The cast is necessary because the compiler does not see that `verdict` was assigned inside the transaction.
    const judged = verdict as Verdict;
    if (typeof judged === 'string') return judged;
    if (judged.row) placeRows(store, [{ threadDid: id, message: systemRow(id, rowId, judged.row, true) }]);
    reader.commitDue(id);
    return judged;
  }

  /** Whether a stranger has already added the user to the maximum number of groups in which the user has not written. */
  function isTooMany(entry: GroupEntry): boolean {
    const { broughtBy } = entry;
    if (!isUnanswered(entry) || !broughtBy || isConfirmedPeer(store.get(), broughtBy)) return false;
    const isTheirs = (one: GroupEntry) => one.user.is === 'member' && isUnanswered(one) && one.broughtBy === broughtBy;
    return entries.all().filter(isTheirs).length >= MAX_GROUPS_SHOWN_PER_STRANGER_UNTIL_USER_WRITES_THERE;
  }

  /**
   * Asks the user whether to load a very long log. Only the first questions are shown, because a stranger can create any number of such
   * groups.
   */
  async function askAboutLong(id: GroupId) {
    const isLong = (entry: GroupEntry | undefined) => entry !== undefined && isTooLong(entry);
    if (!isLong(entries.get(id))) return;
    const open = entries.all().filter(({ user }) => user.is === 'undecided' && !user.isRefused);
    const isRefused = open.length >= MAX_LONG_GROUP_LOGS_AWAITING_USER_CONSENT || undefined;
    await entries.update(id, (entry) => (isLong(entry) ? { ...entry!, user: { is: 'undecided', isRefused } } : entry));
  }

  function begin(groupId: GroupId, known?: Partial<GroupRecord>, isSpokenOf?: true) {
    const id = normalizeDid(groupId);
    const old = entries.get(id);
    const entry = beginEntry(old, id, known, isSpokenOf);
    if (entry === old) return;
    reader.unread(id);
    entries.note(entry);
    // Retries until the group is stored, and then requests the group's log, because messages may be waiting for that log.
    const isWanted = () => entries.get(id) !== undefined;
    const store = () => entries.update(id, (stored) => beginEntry(stored, id, known, isSpokenOf));
    void retryUntilDone(store, isWanted).then(() => reader.ask(id));
  }

  /** Adds groups that came with the account's contact list, and groups that the user asked again to join on another device. */
  function beginKnown() {
    for (const { did, name, memberDids, avatarRef, isGroup } of store.get().contacts) {
      const entry = isGroup && isGroupDid(did) ? entries.get(did) : null;
      const standing = entry && hasWithdrawn(entry) ? 'asked' : undefined;
      if (entry === undefined || standing) begin(did, { name, members: memberDids, avatarRef, standing });
    }
  }

  /**
   * The account's contact list says which requests to join the user has withdrawn. Marks them as withdrawn here too: the user may have
   * done that on another device, or this page was closed before it could store it.
   */
  async function followWithdrawn(known: KnownPeople | null) {
    for (const { did, isWithdrawn } of known?.contacts ?? []) {
      const entry = entries.get(did);
      if (!isWithdrawn || (entry && hasWithdrawn(entry))) continue;
      await entries.update(did, (stored) => withdrawnEntry(did, entries.me(), stored));
      // Request the group's log, because only the log says whether a member had let the user in before the user withdrew the request to
      // join.
      reader.ask(did);
      leaveSoon(did);
    }
  }

  /**
   * Leaves a group if a member let the user in although the user had withdrawn the request to join. First syncs the account, because the
   * user may have asked again on another device. Only the device that is in use does this.
   */
  async function leaveUnwanted(id: GroupId) {
    const { accountCopy, otherDevice } = services;
    const isIn = (entry: GroupEntry | undefined) => isUnwanted(entry, entries.me());
    if (!leads() || !isIn(entries.get(id))) return;
    if (!(await accountCopy.followPeople())) throw new Error('The account’s copy cannot be had');
    if (!otherDevice.mayActForAccount()) return;
    await entries.update(id, (entry) => (entry && isIn(entry) ? withLeave(entry, now()) : entry));
    reader.commitDue(id);
  }
  function leaveSoon(id: GroupId) {
    const isWanted = () => leads() && isUnwanted(entries.get(id), entries.me());
    void retryUntilDone(() => leaveUnwanted(id), isWanted);
  }

  /**
   * Adds groups to the contact list that are missing there because the page was closed before the list was stored. Chats that the user
   * deleted are marked in the list and stay deleted.
   */
  async function restoreMissingChats(isOver: () => boolean) {
    const { groups, contacts } = store.get();
    const unlisted = groups.filter((group) => isIn(group, entries.me()) && !findContact(contacts, group.id));
    if (!unlisted.length) return;
    const known = (await services.contactStore.loadKnown())?.contacts ?? [];
    if (isOver()) return;
    for (const { id } of unlisted) {
      const group = findGroup(store.get().groups, id);
      if (group && !findContact(known, id))
        store.set('contacts', (all) => upsertGroupContact(all, group, entries.me()));
    }
  }

  return {
    async load(me) {
      const [known] = await Promise.all([services.contactStore.loadKnown(), entries.load(me)]);
      await followWithdrawn(known);
    },

    start() {
      const { gateway } = services.session!;
      gateway.onGroupCommit(reader.takeCommit);
      gateway.onGroupSync(reader.takeSync);
      gateway.onGroupRefused((refusal) => void reader.takeRefusal(refusal));
      const leave = join((told) => void onTabMessage(told).catch(console.error));
      if (!leads()) say({ asks: true });
      const undo = [
        reader.onCommitted((committed) => emptyFormerNotices(store, committed)),
        onWindowEvent('halvex:people:arrived', () => {
          beginKnown();
          services.contactStore.loadKnown().then(followWithdrawn).catch(console.error);
        }),
        services.otherDevice.onTaken(() => {
          for (const { id } of entries.all()) leaveSoon(id);
        }),
      ];
      let isOver = false;
      restoreMissingChats(() => isOver).catch(console.error);
      return () => {
        isOver = true;
        for (const stop of undo) stop();
        leave();
        reader.forgetConnection();
      };
    },

    afterLogin() {
      if (!leads()) return say({ asks: true });
      reader.afterLogin();
      say({ isNew: true });
      beginKnown();
    },

    async create(name, members) {
      const me = entries.me();
      const random = randomHex(16);
      const id = groupIdOf(me, random);
      const link = createInviteLink(me, 0, now());
      const founded: GroupChange = { kind: 'create', random, name, dids: [...members], link: committedLink(link) };
      const verdict = await change(id, founded, newEntry(id, { isWhole: true, links: [link] }));
      if (typeof verdict === 'string') throw new Error(`The group could not be founded: ${verdict}`);
      reader.ask(id);
      return verdict.record;
    },

    async change(groupId, own) {
      const verdict = await change(groupId, own);
      return typeof verdict === 'string' ? verdict : 'done';
    },

    begin,

    lookUp(groupId, known) {
      begin(groupId, known, true);
      return whenRead(groupId);
    },

    async reveal(groupId) {
      const id = normalizeDid(groupId);
      const hidden = entries.get(id);
      if (!hidden || !isHidden(hidden) || isTooMany(hidden)) return;
      // The group's log was not read to its end yet, so request the rest before the group is shown.
      if (!hidden.isWhole) {
        const isRead = reader.nextReading(id);
        reader.ask(id);
        await isRead;
      }
      await leaveUnwanted(id).catch(console.warn);
      await entries.update(id, (entry) =>
        entry && isHidden(entry) && !isUnwanted(entry, entries.me())
          ? { ...entry, user: { is: 'member', isUnanswered: isUnanswered(entry) || undefined } }
          : entry,
      );
    },

    async storeFromOtherDevice(known) {
      for (const { id, inviteLink, ...record } of known) {
        const entry = id && beginEntry(undefined, normalizeDid(id), record);
        if (entry) await entries.keep(inviteLink ? withLink(entry, inviteLink) : entry);
      }
    },

    async learn(groupId, told) {
      const id = normalizeDid(groupId);
      await entries.update(id, (entry) => {
        if (!entry) return entry;
        let next = told.inviteLink ? withLink(entry, told.inviteLink) : entry;
        if (told.timer) next = withTimer(next, told.timer, now());
        return told.isAnswered && isUnanswered(next) ? { ...next, user: { is: 'member' } } : next;
      });
    },

    async dismissSplitNotice(groupId) {
      const id = normalizeDid(groupId);
      await entries.update(id, (entry) => {
        if (!entry?.split) return entry;
        const { split: _, ...rest } = entry;
        return rest;
      });
    },

    hasRead,
    whenRead,
    needsUpdate: mustUpdate,

    readUpTo(groupId, seq) {
      const id = normalizeDid(groupId);
      const entry = entries.get(id);
      if (!entry || !isActive(entry) || needsUpdate(entry) || entry.log.seq >= seq) return Promise.resolve();
      reader.ask(id);
      return reader.nextReading(id);
    },

    logged(groupId) {
      const entry = entries.get(groupId);
      return entry && loggedRecord(entry);
    },
    seqOf: (groupId) => entries.get(groupId)?.log.seq ?? 0,
    wasMuted(groupId, did, at) {
      const entry = entries.get(groupId);
      return entry !== undefined && wasMuted(entry.log, normalizeDid(did), at);
    },
    departedAt(groupId, did) {
      const entry = entries.get(groupId);
      return entry && departedAt(entry, normalizeDid(did));
    },
    removedBy(groupId, did) {
      const entry = entries.get(groupId);
      return entry ? removedBy(entry.log, normalizeDid(did)) : [];
    },
    addedBy(groupId, did, known) {
      const entry = entries.get(groupId);
      return entry ? addedBy(entry.log, normalizeDid(did), known) : [];
    },
    leavesSince(groupId, did, since) {
      const entry = entries.get(groupId);
      return entry ? leavesSince(entry, normalizeDid(did), since) : 0;
    },
    knowsLinkToken: (groupId, token) => entries.get(groupId)?.links.some((link) => link.token === token) ?? false,
    async decideOnLongLog(groupId, isWanted) {
      const id = normalizeDid(groupId);
      await entries.update(id, (entry) =>
        entry?.user.is === 'undecided'
          ? {
              ...entry,
              user: isWanted
                ? { is: 'member', isUnanswered: true, mayBeLong: true }
                : { is: 'undecided', isRefused: true },
            }
          : entry,
      );
      if (isWanted) reader.ask(id);
    },
    async failJoinRequest(groupId, isFull = false) {
      await entries.update(normalizeDid(groupId), (entry) => entry && withFailedRequest(entry, isFull));
    },
    broughtBy: (groupId) => entries.get(groupId)?.broughtBy,
    addedUserDespiteBlock(groupId, did) {
      const { broughtBy, broughtAt = 0 } = entries.get(groupId) ?? {};
      return sameDid(broughtBy, did) && broughtAt > blockedSince(store.get().blockedPeers, did);
    },
    onCommitted: reader.onCommitted,

    waitsToBeLetIn(groupId) {
      const entry = entries.get(groupId);
      return entry !== undefined && isAwaited(entry);
    },
    async withdraw(groupId) {
      const id = normalizeDid(groupId);
      if (entries.get(id)?.user.is === 'undecided') {
        await this.decideOnLongLog(id, false);
        return true;
      }
      if (!this.waitsToBeLetIn(id)) return false;
      await services.contactStore.withdraw(id);
      await entries.update(id, (stored) => withdrawnEntry(id, entries.me(), stored));
      return true;
    },

    async forget(groupId) {
      const id = normalizeDid(groupId);
      if (mustUpdate(id)) forgottenOutdated.add(id);
      else forgottenOutdated.delete(id);
      await entries.update(id, (entry) => entry && forgetEntry(entry, entries.me()));
      // Continue everything that waits for this group's log, because the log will not be read any more.
      reader.isRead(id);
    },

    left() {
      const { contacts } = store.get();
      const isOut = (entry: GroupEntry) => {
        const record = entry.isWhole && entry.user.is !== 'asking' && loggedRecord(entry);
        return record && !isIn(record, entries.me()) && !findContact(contacts, entry.id);
      };
      return entries.all().flatMap((entry) => (hasLeft(entry) || hasWithdrawn(entry) || isOut(entry) ? entry.id : []));
    },
  };
}
