/** Sends the user's own changes to the gateway one after the other, and the commits that the gateway has lost. */
import { normalizeDid } from '../../foundation/did';
import { groupDisplayName } from '../../foundation/displayNames';
import type { GroupId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import type { GroupRefusal } from '../../gateway/wire';
import { hasAnswered } from '../../messaging/contactList';
import type { Session } from '../../messaging/session';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { encodeCommit } from '../../protocol/groups/groupCommit';
import { committedLink, createInviteLink } from '../../protocol/groups/groupId';
import { getEntry } from '../../protocol/groups/immutableMap';
import { isRevocation } from '../../protocol/groups/revocations';
import type { GroupDeps } from '../groupServices';
import { loadTexts } from '../loadTexts';
import type { GroupEntries } from './groupEntries';
import {
  dueLeave,
  fixKnownMembers,
  type GroupEntry,
  hasLeft,
  loggedRecord,
  nextToCommit,
  type OwnChange,
  viewOf,
  withLink,
} from './groupEntry';
import type { Applied } from './readOn';

/** A change is sent again if it is not in the group's log after this time. */
const RESEND_GROUP_CHANGE_MISSING_IN_LOG_AFTER_MS = 30_000;
/**
 * Every member's app could hand in the commits that the gateway has lost, but one app is enough. So each waits for a random time first,
 * which is longer in larger groups.
 */
const MAX_RANDOM_DELAY_BEFORE_GROUP_LOG_RESTORE_MS_PER_MEMBER = 10;

/** Whether this change adds a person who came by the invite link. The app makes such changes without asking the user. */
const isByLink = ({ change }: OwnChange): boolean => change.kind === 'add' && change.byLink === true;

type Deps = Pick<GroupDeps, 'store' | 'services' | 'now'> & {
  entries: GroupEntries;
  connected(): Session | null;
  /** Whether the group's log was read to its end on this connection. */
  hasRead(id: GroupId): boolean;
  ask(id: GroupId): void;
};

export function createOwnChanges({ store, services, now, entries, connected, hasRead, ask }: Deps) {
  const sent = new Map<GroupId, { id: string; timer: ReturnType<typeof setTimeout> }>();
  /** The ids of the user's changes of groups that the gateway refuses for now, if the user was already told so. */
  const toldOf = new Set<string>();
  const report = (error: unknown) => console.error('[Groups] change not sent', error);

  /**
   * A removal also replaces the invite link, because the removed person knows it. Another member may have created or revoked a link since
   * the user chose to remove this person, so this looks again whether the group has one.
   */
  async function withPresentLink(id: GroupId, change: GroupChange): Promise<GroupChange> {
    const present = entries.get(id)?.log.record?.link;
    if (change.kind !== 'kick' || Boolean(change.link) === Boolean(present)) return change;
    const link = present && createInviteLink(entries.me(), present.expiresAt, now());
    if (link) await entries.update(id, (entry) => entry && withLink(entry, link));
    return { ...change, link: link && committedLink(link) };
  }

  /**
   * Sends the next commit to the gateway: first those that the gateway has lost, then the user's own changes, the oldest first. Each is
   * sent when the group's log contains the one before it.
   */
  function commitDue(id: GroupId) {
    const entry = entries.get(id);
    const next = entry && nextToCommit(entry, entries.me());
    const session = connected();
    const last = sent.get(id);
    const record = entry && viewOf(entry, entries.me());
    if (!next || !record || !session || last?.id === next.id) return;
    // Nothing is sent before the group's log was read to its end. The only exception: an app that is too old to read the log can still
    // send that the user leaves.
    if (!dueLeave(entry) && (!entry.isWhole || !hasRead(id))) return;
    if (!entry.due.length && !hasAnswered(store.get(), id)) return;
    if (!('by' in next) && isRevocation(next.change) && next.change.known === undefined) {
      const isSaid = entries.update(id, (stored) => stored && fixKnownMembers(stored, next.id));
      return void isSaid.then(() => commitDue(id)).catch(report);
    }
    clearTimeout(last?.timer);
    const timer = setTimeout(() => {
      sent.delete(id);
      ask(id);
      commitDue(id);
    }, RESEND_GROUP_CHANGE_MISSING_IN_LOG_AFTER_MS);
    sent.set(id, { id: next.id, timer });
    const submit = (payload: string) => session.gateway.submitGroupCommit(id, entry.epoch, payload);
    if ('by' in next && next.by !== entries.me()) {
      const isStillNext = () => nextToCommit(entries.get(id) ?? entry, entries.me())?.id === next.id;
      const turn = Math.random() * record.members.length * MAX_RANDOM_DELAY_BEFORE_GROUP_LOG_RESTORE_MS_PER_MEMBER;
      const handIn = async () => {
        const payload = connected() && isStillNext() && (await entries.payloadOf(id, next));
        if (payload) submit(payload);
      };
      return void setTimeout(() => handIn().catch(report), turn);
    }
    const number = (getEntry(entry.log.numbers, entries.me()) ?? 0) + 1;
    const proof = { id: next.id, number, identityKey: session.crypto.ed25519Hex };
    const byName = next.byName ?? store.get().myIdentity?.nickname ?? '';
    withPresentLink(id, next.change)
      .then((change) => encodeCommit({ groupId: id, byName, change, proof }, session.crypto.signCommit))
      .then(submit)
      .catch(report);
  }

  /**
   * Called when the user has changed the group too often, so that the gateway refuses to add people for now. Moves the refused addition
   * behind the other waiting changes, because removals must not wait for it. If the person came by the invite link, drops the addition,
   * because they can ask another member. Otherwise strangers could use up the user's limit for changes.
   */
  async function moveBehindOthers(id: GroupId, own: OwnChange) {
    const later = isByLink(own) ? [] : [own];
    await entries.update(
      id,
      (entry) => entry && { ...entry, due: [...entry.due.filter((one) => one.id !== own.id), ...later] },
    );
    if (isByLink(own) && own.rowId) void services.stateSaver.deleteMessages(id, [own.rowId]);
    commitDue(id);
  }

  /**
   * Removes the chat's notices about changes of the group that the user made, but that had no effect: another member made the same change
   * first, or the user had lost the right to make it. In the second case, the user is told.
   */
  async function cleanUpIneffective(id: GroupId, before: GroupEntry, applied: readonly Applied[]): Promise<void> {
    const verdicts = new Map(applied.flatMap(({ verdict, own }) => (own ? [[own.id, verdict] as const] : [])));
    const waits = new Set(entries.get(id)?.due.map((own) => own.id));
    const vain = before.due.filter((own) => !waits.has(own.id) && typeof verdicts.get(own.id) !== 'object');
    const rows = vain.flatMap(({ rowId }) => rowId ?? []);
    if (rows.length) void services.stateSaver.deleteMessages(id, rows);
    const isChosen = (own: OwnChange) => own.change.kind !== 'leave' && !isByLink(own);
    const isLost = vain.some((own) => isChosen(own) && verdicts.get(own.id) !== 'repeat');
    if (!isLost || hasLeft(before)) return;
    await loadTexts();
    services.toast(translate('group.changeLost', { name: groupDisplayName(loggedRecord(before)?.name) }));
  }

  return {
    commitDue,
    cleanUpIneffective,

    /**
     * Called when the gateway has refused a change of the group. If it has refused the change only for now, the change is sent again every
     * 30 seconds, and the user is told once why it waits.
     */
    async takeRefusal({ group_id, reason }: GroupRefusal): Promise<void> {
      const id = normalizeDid(group_id);
      const entry = entries.get(id);
      const own = entry?.due[0];
      if (reason === 'vain') {
        const vain = sent.get(id)?.id;
        if (!entry?.due.some((one) => one.id === vain)) return;
        await entries.update(id, (stored) => stored && { ...stored, due: stored.due.filter((one) => one.id !== vain) });
        await cleanUpIneffective(id, entry, []);
        return commitDue(id);
      }
      if (reason !== 'no room' && reason !== 'too many') return ask(id);
      if (!own || toldOf.has(own.id)) return;
      toldOf.add(own.id);
      if (reason === 'too many' && own.change.kind === 'add') await moveBehindOthers(id, own);
      if (isByLink(own)) return;
      await loadTexts();
      services.toast(translate(reason === 'no room' ? 'group.gatewayFull' : 'group.changedTooOften'));
    },

    forgetConnection(): void {
      for (const { timer } of sent.values()) clearTimeout(timer);
      sent.clear();
    },
  };
}
