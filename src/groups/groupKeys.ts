/** Keys, invitations and the messages that wait for them. See `GroupKeys`; what it consists of lies in `keys`. */
import { ErrorForUser } from '../foundation/ErrorForUser';
import type { GroupId, GroupRecord } from '../foundation/records';
import { translate } from '../foundation/translate';
import { findGroup } from '../messaging/contactList';
import { invitePayload } from '../protocol/groups/groupPayloads';
import type { GroupDeps } from './createGroups';
import type { Committed, GroupKeys } from './groupServices';
import { createGroupLetters } from './keys/groupLetters';
import { createGroupTexts } from './keys/groupTexts';
import { createKeySharing, FEW_MEMBERS } from './keys/keySharing';
import { createLetters } from './keys/letters';
import { createPostman } from './keys/postman';
import { loadTexts } from './loadTexts';

/** A text waits so long for the keys of its readers; who lacks one by then gets it right behind. */
const KEYS_WAIT_MS = 5_000;
/** A gateway that does not answer must not hold up what else waits. */
const LOG_WAIT_MS = 15_000;
const SHARE_DELAY_MS = 50;
/** Keys change while something is being encrypted when somebody goes at that moment. */
const MOST_TRIES = 5;

/** False when it took longer. */
function inTime(work: Promise<unknown>, ms: number): Promise<boolean> {
  return new Promise((done, fail) => {
    const timer = setTimeout(() => done(false), ms);
    work.then(() => done(true), fail).finally(() => clearTimeout(timer));
  });
}

export function createGroupKeys(deps: GroupDeps): GroupKeys {
  const { store, services, nextMessageId } = deps;
  const postman = createPostman(deps);
  const letters = createLetters(deps, postman);
  const sharing = createKeySharing(deps, postman);
  const texts = createGroupTexts(deps, letters);
  const takePayload = createGroupLetters(deps, { letters, sharing, texts });
  const report = (error: unknown) => console.warn('[Groups] keys not shared yet', error);

  /** Whoever is sent something before the log names them would have to ask for its key. */
  async function untilNamed({ id, members }: GroupRecord): Promise<void> {
    const isNamed = () => members.every((did) => services.groupLogs.logged(id)?.members.includes(did));
    if (isNamed()) return;
    await new Promise<void>((done) => {
      const stop = store.subscribe(() => isNamed() && finish());
      const timer = setTimeout(() => finish(), KEYS_WAIT_MS);
      const finish = () => {
        clearTimeout(timer);
        stop();
        done();
      };
    });
  }

  async function readLog(groupId: GroupId): Promise<void> {
    if (!(await inTime(services.groupLogs.whenRead(groupId), LOG_WAIT_MS)))
      throw new Error('The log of the group was not read yet');
  }

  /** In small groups everybody has everybody's key before they write. */
  const sharingSoon = new Set<GroupId>();
  function shareSoon(groupId: GroupId) {
    if (!store.get().isCryptoLeader || sharingSoon.has(groupId)) return;
    sharingSoon.add(groupId);
    setTimeout(() => {
      sharingSoon.delete(groupId);
      shareInSmallGroup(groupId).catch(report);
    }, SHARE_DELAY_MS);
  }
  async function shareInSmallGroup(groupId: GroupId): Promise<void> {
    if (!postman.isReady()) return;
    await readLog(groupId);
    const group = sharing.openGroup(groupId);
    if (group && !group.isProvisional && group.members.length <= FEW_MEMBERS)
      await sharing.shareSenderKeyToMembers(group);
    await sharing.finish([groupId]);
  }

  /** First the log names somebody, then they hear of it. The link's token is no matter for the log. */
  async function tellOwn({ groupId, change, seq }: Committed): Promise<void> {
    const group = findGroup(store.get().groups, groupId);
    if (!group) return;
    const { inviteLink } = group;
    const added = change.kind === 'create' || change.kind === 'add' ? change.dids : [];
    const invited = sharing.othersIn(group).filter((did) => added.includes(did));
    if (invited.length)
      await letters.tell(invited, invitePayload(group, { seq, inviteLink }), { notify: true, groupId });
    if ((change.kind === 'link' || change.kind === 'kick') && inviteLink)
      await services.messageOutbox.enqueue({
        id: nextMessageId(),
        conversationId: groupId,
        isGroup: true,
        text: JSON.stringify({ kind: 'group_link', groupId, inviteLink }),
        notify: false,
      });
    void services.messageOutbox.flush();
  }

  const countPending = sharing.countPending;

  async function toast(key: 'group.skResendOk' | 'group.epochPending' | 'group.epochRotateFail', n = 0) {
    await loadTexts();
    services.toast(translate(key, { n }));
  }

  return {
    takePayload,
    takeFanout: texts.takeFanout,
    drainDecryptRetries: texts.drainAll,
    pendingKeys: countPending,
    tell: letters.tell,

    start() {
      const stop = services.groupLogs.onCommitted(async (committed) => {
        if (committed.isOwn) await tellOwn(committed);
        shareSoon(committed.groupId);
      });
      return () => {
        stop();
        letters.stop();
        sharing.stop();
      };
    },

    afterLogin() {
      postman.tryAgain();
      texts.beginAnew();
      for (const { id } of store.get().groups) shareSoon(id);
    },

    async flushSenderKeys(receiverDid) {
      // They can be reached again.
      if (receiverDid && !postman.tryAgain([receiverDid])) return;
      await Promise.all([letters.flush(), sharing.finish()]);
    },

    async buildGroupFanout(groupId, text, { notify, mentionedDids = [] } = {}) {
      const { session } = services;
      if (!session) throw new Error('Not connected');
      await readLog(groupId);
      for (let tries = 0; tries < MOST_TRIES; tries++) {
        const group = sharing.openGroup(groupId);
        if (!group) throw new ErrorForUser('sendErr.notInGroup');
        // Whoever writes there wants to belong to it.
        if (group.standing) await services.groupLogs.learn(groupId, { standing: undefined });
        const shared = untilNamed(group).then(() => sharing.shareSenderKeyToMembers(group));
        await inTime(shared.catch(report), KEYS_WAIT_MS);

        const sk = await session.crypto.groupEncrypt(groupId, text);
        const now = sharing.openGroup(groupId);
        // Somebody has gone meanwhile, or another tab has made a new key.
        if (!now || Number(sk.epoch) < now.epoch) continue;
        const recipients = sharing.othersIn(now);
        if (!(await sharing.owe(now, String(sk.chain_id), recipients))) continue;
        sharing.finish([groupId]).catch(report);
        const fanout = {
          type: 'GROUP_FANOUT' as const,
          id: sk.id,
          sender_did: session.identity.did,
          group_id: now.id,
          sk,
          timestamp: deps.now(),
          suite_id: 'SENDER_KEYS_V1',
          // Whoever has not read so far waits with it.
          seq: services.groupLogs.seqOf(groupId),
          ...(notify === false && { notify }),
          ...(mentionedDids.length && { mentioned_dids: mentionedDids }),
        };
        return { recipients, fanout };
      }
      throw new Error('The key of the group keeps changing');
    },

    async sendGroupMeta(groupId, text) {
      const { session } = services;
      if (!session || !postman.isReady()) return false;
      const { recipients, fanout } = await this.buildGroupFanout(groupId, text, { notify: false });
      return (await session.gateway.deliverFanout(recipients, fanout)) !== false;
    },

    async handleResendSenderKeys(groupId, isQuiet = false) {
      const before = await countPending(groupId);
      postman.tryAgain();
      await sharing.finish([groupId]);
      const left = await countPending(groupId);
      if (isQuiet) return;
      if (!left) await toast('group.skResendOk');
      else await toast(left < before ? 'group.epochPending' : 'group.epochRotateFail', left);
    },

    async handleSyncGroupKey(groupId) {
      await loadTexts();
      services.toast(translate('groupErr.syncGroupKeyAsked'));
      texts.beginAnew();
      await sharing.finish([groupId]);
      await readLog(groupId).catch(report);
      const { waiting, left } = await texts.drain(groupId);
      if (waiting) services.toast(translate(left ? 'groupErr.syncStillFail' : 'groupErr.syncRetryOk'));
    },
  };
}
