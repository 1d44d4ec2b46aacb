/**
 * Handles the sender keys of groups, invitations, and messages that wait for their key. The code for each of these is in the folder
 * `keys`.
 */
import type { GroupId } from '../foundation/records';
import { translate } from '../foundation/translate';
import { findGroup } from '../messaging/contactList';
import { createBulkSender } from '../messaging/sending/bulkSender';
import { invitePayload, linkPayload } from '../protocol/groups/groupPayloads';
import type { Committed, GroupDeps, GroupKeys } from './groupServices';
import { repeatJoinRequests } from './joinRequests';
import { createGatewayQuestions } from './keys/gatewayQuestions';
import { createGroupFanouts } from './keys/groupFanouts';
import { createGroupTimers, timerToTell } from './keys/groupTimers';
import { createInboundGroupMessages } from './keys/inboundGroupMessages';
import { createInboundPayloads } from './keys/inboundPayloads';
import { createKeySharing } from './keys/keySharing';
import { createMessageAnswers, createMessageResending } from './keys/olderMessages';
import { createPayloadOutbox } from './keys/payloadOutbox';
import { loadTexts } from './loadTexts';

/**
 * In groups up to this size, the user's app sends its new key to the members at once. In larger groups, it sends the key with the user's
 * next message, because most members never write.
 */
const SEND_GROUP_KEY_WITH_NEXT_MESSAGE_ABOVE_MEMBERS = 20;
const [KEY_ANSWER_TIMEOUT_MS, KEY_ANSWER_POLL_MS] = [10_000, 500];
/**
 * Several changes of a group often arrive together. After the first one, the app waits this long before it sends keys to members, so that
 * it does so once for all changes.
 */
const COLLECT_GROUP_CHANGES_BEFORE_SENDING_KEYS_MS = 50;

export function createGroupKeys(deps: GroupDeps): GroupKeys {
  const { store, services, nextMessageId } = deps;
  const postman = createBulkSender({ ...deps, sender: 'Groups', maxParallel: 12 });
  const payloads = createPayloadOutbox(deps, postman);
  const sharing = createKeySharing(deps, postman);
  const gatewayQuestions = createGatewayQuestions(deps);
  const timers = createGroupTimers(deps);
  const messages = createInboundGroupMessages(deps, { payloads, gatewayQuestions, timers });
  const sendMissed = createMessageResending(deps, payloads);
  const sendTexts = createMessageAnswers(deps, { payloads, sharing, sendMissed });
  const report = (error: unknown) => console.warn('[Groups] keys not shared yet', error);
  // Called when the user first writes in a group to which a stranger has added the user. Only from then on does the app ask the members
  // for missing keys.
  const drainSoon = (groupId: GroupId) => void messages.drain(groupId).catch(report);
  const { readLog, buildGroupFanout } = createGroupFanouts(deps, sharing, drainSoon);

  const sharingSoon = new Set<GroupId>();
  function shareSoon(groupId: GroupId) {
    if (!store.get().isCryptoLeader || !services.otherDevice.mayActForAccount() || sharingSoon.has(groupId)) return;
    sharingSoon.add(groupId);
    setTimeout(() => {
      sharingSoon.delete(groupId);
      if (postman.isReady()) share(groupId).catch(report);
    }, COLLECT_GROUP_CHANGES_BEFORE_SENDING_KEYS_MS);
  }
  async function share(groupId: GroupId): Promise<void> {
    await readLog(groupId);
    const group = sharing.openGroup(groupId);
    if (group && group.members.length <= SEND_GROUP_KEY_WITH_NEXT_MESSAGE_ABOVE_MEMBERS)
      await sharing.shareAhead(group);
    await sharing.finish([groupId]);
  }

  /**
   * Called when one of the user's own changes is in the group's log. Invites the people whom the user added, or sends a new invite link
   * to all members, because the log only has the link's hash.
   */
  async function tellOwn({ groupId, change, seq, at }: Committed): Promise<void> {
    // If the user has left the group since, use the group as its log defines it: the people whom the user added before leaving are still
    // invited.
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

  /**
   * Waits until all messages of the group have their keys, but at most 10 seconds. Members who are online have sent missing keys by then.
   */
  async function isAnswered(groupId: GroupId): Promise<boolean> {
    for (let waited = 0; waited < KEY_ANSWER_TIMEOUT_MS; waited += KEY_ANSWER_POLL_MS) {
      await new Promise((done) => setTimeout(done, KEY_ANSWER_POLL_MS));
      if (!(await messages.countWaiting(groupId))) return true;
    }
    return false;
  }

  /**
   * The groups that the user has left and whose keys this page has already deleted. After each login, `forgetLeft` deletes the keys of all
   * other groups that the user has left: the user may have left them on another device, or the page was closed before it could delete the
   * keys.
   */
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

  /** Called when the user begins to use this device. Until then, another device of the account sent and requested group keys. */
  function whenTaken() {
    if (!store.get().isCryptoLeader || !postman.isReady() || !services.otherDevice.isKnown()) return;
    afterLogin();
    messages.drainAll().catch(report);
  }

  return {
    buildGroupFanout,
    takeFanout: messages.takeFanout,
    takePayload: createInboundPayloads(deps, { payloads, sharing, sendTexts, gatewayQuestions, timers, messages }),
    drainDecryptRetries: messages.drainAll,
    async askAgain(did) {
      await repeatJoinRequests(deps, did);
      await messages.askAgain(did);
    },
    pendingKeys: sharing.countPending,
    forget: sharing.forget,
    tell: payloads.tell,

    // If a member has already read these messages on another device, they are sent again without a push notification. The member's app
    // still counts them as unread, because a dishonest writer could claim that they were read.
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
      // The gateway has just accepted a message to this person, so they can also be sent the group keys that they lack.
      if (receiverDid && !postman.tryAgain([receiverDid])) return;
      // Don't wait until the keys are sent, so that the next messages are not delayed.
      void Promise.all([payloads.flush(), sharing.finish()]).catch(report);
    },

    async sendGroupMeta(groupId, text) {
      const { session } = services;
      if (!session || !postman.isReady()) return false;
      const { recipients, fanout } = await buildGroupFanout(groupId, text, { notify: false });
      return (await session.gateway.sendFanoutAndWait(recipients, fanout)) !== false;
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
