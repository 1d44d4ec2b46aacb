/** Keys, invitations and the messages that wait for them. See `GroupKeys`; what it consists of lies in `keys`. */
import type { GroupId } from '../foundation/records';
import { translate } from '../foundation/translate';
import { findGroup } from '../messaging/contactList';
import { createPostman } from '../messaging/sending/postman';
import { invitePayload, linkPayload } from '../protocol/groups/groupPayloads';
import type { Committed, GroupDeps, GroupKeys } from './groupServices';
import { askToJoinAgain } from './joinRequests';
import { createGroupFanouts } from './keys/groupFanouts';
import { createGroupTimers, timerToTell } from './keys/groupTimers';
import { createHearsay } from './keys/hearsay';
import { createInboundGroupMessages } from './keys/inboundGroupMessages';
import { createInboundPayloads } from './keys/inboundPayloads';
import { createKeySharing } from './keys/keySharing';
import { createMissedTexts, createTextAnswers } from './keys/olderTexts';
import { createPayloadOutbox } from './keys/payloadOutbox';
import { loadTexts } from './loadTexts';

/** Up to so many members get keys at once, in larger groups before the next own message: most people there never write. */
const FEW_MEMBERS = 20;
const [ANSWER_TIMEOUT_MS, ANSWER_CHECK_MS] = [10_000, 500];
/** Several changes of a group often come together. */
const SHARE_DELAY_MS = 50;

export function createGroupKeys(deps: GroupDeps): GroupKeys {
  const { store, services, nextMessageId } = deps;
  const postman = createPostman({ ...deps, sender: 'Groups', atOnce: 12 });
  const payloads = createPayloadOutbox(deps, postman);
  const sharing = createKeySharing(deps, postman);
  const hearsay = createHearsay(deps);
  const timers = createGroupTimers(deps);
  const messages = createInboundGroupMessages(deps, { payloads, hearsay, timers });
  const sendMissed = createMissedTexts(deps, payloads);
  const sendTexts = createTextAnswers(deps, { payloads, sharing, sendMissed });
  const report = (error: unknown) => console.warn('[Groups] keys not shared yet', error);
  // Before that nobody was asked for a key.
  const drainSoon = (groupId: GroupId) => void messages.drain(groupId).catch(report);
  const { readLog, buildGroupFanout } = createGroupFanouts(deps, sharing, drainSoon);

  const sharingSoon = new Set<GroupId>();
  function shareSoon(groupId: GroupId) {
    if (!store.get().isCryptoLeader || !services.otherDevice.isOurs() || sharingSoon.has(groupId)) return;
    sharingSoon.add(groupId);
    setTimeout(() => {
      sharingSoon.delete(groupId);
      if (postman.isReady()) share(groupId).catch(report);
    }, SHARE_DELAY_MS);
  }
  async function share(groupId: GroupId): Promise<void> {
    await readLog(groupId);
    const group = sharing.openGroup(groupId);
    if (group && group.members.length <= FEW_MEMBERS) await sharing.shareAhead(group);
    await sharing.finish([groupId]);
  }

  /** First the log names somebody, then they hear of it. Of a new link it knows a hash alone. */
  async function tellOwn({ groupId, change, seq, at }: Committed): Promise<void> {
    // Whoever adds somebody and leaves at once still invites them.
    const group = findGroup(store.get().groups, groupId) ?? services.groupLogs.logged(groupId);
    if (!group) return;
    const { inviteLink } = group;
    const timer = timerToTell(group, store.get().myIdentity?.did ?? '');
    if (change.kind === 'create' || change.kind === 'add') {
      const invited = sharing.othersIn(group).filter((did) => change.dids.includes(did));
      await payloads.tell(invited, invitePayload(group, { seq, inviteLink, timer, at }), { notify: true, groupId });
    }
    if ((change.kind === 'link' || change.kind === 'kick') && inviteLink) {
      const text = linkPayload(groupId, inviteLink);
      const job = { id: nextMessageId(), conversationId: groupId, isGroup: true, text, notify: false } as const;
      await services.messageOutbox.enqueue(job);
      void services.messageOutbox.flush();
    }
  }

  /** Whether members who are online have sent what was missing. Those who are not have had enough time. */
  async function isAnswered(groupId: GroupId): Promise<boolean> {
    for (let waited = 0; waited < ANSWER_TIMEOUT_MS; waited += ANSWER_CHECK_MS) {
      await new Promise((done) => setTimeout(done, ANSWER_CHECK_MS));
      if (!(await messages.countWaiting(groupId))) return true;
    }
    return false;
  }

  /** Each once. The page may have ended as the user left, or they did so on another device. */
  const forgotten = new Set<GroupId>();
  async function forgetLeft(): Promise<void> {
    for (const id of services.groupLogs.left()) {
      if (forgotten.has(id)) continue;
      await sharing.forget(id);
      forgotten.add(id);
    }
  }

  function afterLogin() {
    postman.tryAgain();
    messages.beginAnew();
    for (const { id } of store.get().groups) shareSoon(id);
    forgetLeft().catch((error) => console.warn('[Groups] former keys not forgotten yet', error));
  }

  /** What had to wait while another device was in use. */
  function whenTaken() {
    if (!store.get().isCryptoLeader || !postman.isReady() || !services.otherDevice.isKnown()) return;
    afterLogin();
    messages.drainAll().catch(report);
  }

  return {
    buildGroupFanout,
    takeFanout: messages.takeFanout,
    takePayload: createInboundPayloads(deps, { payloads, sharing, sendTexts, hearsay, timers, messages }),
    drainDecryptRetries: messages.drainAll,
    async askAgain(did) {
      await askToJoinAgain(deps, did);
      await messages.askAgain(did);
    },
    pendingKeys: sharing.countPending,
    forget: sharing.forget,
    tell: payloads.tell,

    // No push for what the member has read elsewhere. Their app counts it as unread all the same, because a writer could claim this of any text.
    sendAgain: (groupId, to, texts, areRead) => sendMissed(groupId, to, texts, { notify: !areRead, groupId }),

    start() {
      const stop = services.groupLogs.onCommitted(async (committed) => {
        if (committed.isOwn) await tellOwn(committed);
        shareSoon(committed.groupId);
      });
      const undo = [stop, timers.start(), services.otherDevice.onTaken(whenTaken)];
      return () => {
        for (const end of undo) end();
        payloads.stop();
        sharing.stop();
      };
    },

    afterLogin,

    async flushSenderKeys(receiverDid) {
      // A message has just reached them, so keys will, too.
      if (receiverDid && !postman.tryAgain([receiverDid])) return;
      // Other messages need not wait for that.
      void Promise.all([payloads.flush(), sharing.finish()]).catch(report);
    },

    async sendGroupMeta(groupId, text) {
      const { session } = services;
      if (!session || !postman.isReady()) return false;
      const { recipients, fanout } = await buildGroupFanout(groupId, text, { notify: false });
      return (await session.gateway.deliverFanout(recipients, fanout)) !== false;
    },

    async handleResendSenderKeys(groupId, isQuiet = false) {
      const before = await sharing.countPending(groupId);
      postman.tryAgain();
      await sharing.finish([groupId]);
      const n = await sharing.countPending(groupId);
      if (isQuiet) return;
      await loadTexts();
      const unfinished = n < before ? translate('group.epochPending', { n }) : translate('group.epochRotateFail');
      services.toast(n ? unfinished : translate('group.skResendOk'));
    },

    async handleSyncGroupKey(groupId) {
      await loadTexts();
      services.toast(translate('groupErr.syncGroupKeyAsked'));
      messages.beginAnew();
      await sharing.finish([groupId]);
      await readLog(groupId).catch(report);
      const { waiting, left } = await messages.drain(groupId);
      if (!waiting) return;
      const isLeft = left > 0 && !(await isAnswered(groupId));
      services.toast(translate(isLeft ? 'groupErr.syncStillFail' : 'groupErr.syncRetryOk'));
    },
  };
}
