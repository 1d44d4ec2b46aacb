/** Encrypts messages to a whole group: for the people who are members at this moment, with a key that they have or are about to get. */
import type { GroupCiphertext } from '../../crypto/actions';
import { toDidSet } from '../../foundation/did';
import type { GroupId } from '../../foundation/records';
import type { GroupSending } from '../../messaging/sending/sendingPorts';
import { isBanned } from '../../protocol/groups/bans';
import type { GroupDeps } from '../groupServices';
import type { KeySharing } from './keySharing';

/**
 * How long a message to a group waits until its readers have the key that decrypts it. After that, the message is sent before the key. The
 * wait for new members is shorter, because somebody could add invented accounts, which never get a key, to delay every message.
 */
const MAX_MESSAGE_DELAY_UNTIL_MEMBERS_HAVE_GROUP_KEY_MS = 5_000;
const MAX_MESSAGE_DELAY_UNTIL_NEW_MEMBERS_HAVE_GROUP_KEY_MS = 500;
/** If a member is removed while a message is being encrypted, the message is encrypted again. It is encrypted at most this many times. */
const MAX_ENCRYPTION_ATTEMPTS_PER_MESSAGE_IF_MEMBERS_ARE_REMOVED = 3;
/**
 * How long a message waits until people whom the user has just added are in the group's log. If it was sent before that, their apps would
 * drop it.
 */
const MAX_MESSAGE_DELAY_UNTIL_NEW_MEMBERS_ARE_ADDED_MS = 5_000;
/** Limits the wait for a group's log. A gateway that does not send it must not block all other messages. */
const STOP_SENDING_ATTEMPT_IF_GROUP_LOG_NOT_LOADED_WITHIN_MS = 15_000;

/** Resolves with true when the work is done, or with false if it takes longer than `ms`. */
function finishesWithin(work: Promise<unknown>, ms: number): Promise<boolean> {
  return new Promise((done, fail) => {
    const timer = setTimeout(() => done(false), ms);
    work.then(() => done(true), fail).finally(() => clearTimeout(timer));
  });
}

/**
 * Creates the functions that encrypt messages to whole groups. `answered` is called when the user first writes in a group to which a
 * stranger has added them.
 */
export function createGroupFanouts(
  { store, services, now }: GroupDeps,
  sharing: KeySharing,
  answered: (groupId: GroupId) => void,
) {
  /** Waits until the group's log was read on this connection, because nothing may be sent to the group before that. */
  async function readLog(groupId: GroupId): Promise<void> {
    const isRead = await finishesWithin(
      services.groupLogs.whenRead(groupId),
      STOP_SENDING_ATTEMPT_IF_GROUP_LOG_NOT_LOADED_WITHIN_MS,
    );
    if (!isRead || services.groupLogs.needsUpdate(groupId)) throw new Error('The log of the group was not read yet');
  }

  /**
   * Waits until the group's log contains everybody who is a member now. People who join during the wait do not extend it: while many
   * people join by a link, the latest ones are never in the log yet.
   */
  function untilMembersAreInLog(groupId: GroupId): Promise<void> {
    const present = toDidSet(sharing.openGroup(groupId)?.members);
    const isNamed = () => {
      const named = toDidSet(services.groupLogs.logged(groupId)?.members);
      return sharing.openGroup(groupId)?.members.every((did) => named.has(did) || !present.has(did)) ?? true;
    };
    if (isNamed()) return Promise.resolve();
    return new Promise((done) => {
      const finish = () => {
        clearTimeout(timer);
        stop();
        done();
      };
      const timer = setTimeout(finish, MAX_MESSAGE_DELAY_UNTIL_NEW_MEMBERS_ARE_ADDED_MS);
      const stop = store.subscribe(() => isNamed() && finish());
    });
  }

  async function handOutKeys(groupId: GroupId): Promise<void> {
    const isDone = await finishesWithin(
      sharing.finish([groupId]),
      MAX_MESSAGE_DELAY_UNTIL_NEW_MEMBERS_HAVE_GROUP_KEY_MS,
    );
    if (!isDone)
      await finishesWithin(
        sharing.finishKnown(groupId),
        MAX_MESSAGE_DELAY_UNTIL_MEMBERS_HAVE_GROUP_KEY_MS - MAX_MESSAGE_DELAY_UNTIL_NEW_MEMBERS_HAVE_GROUP_KEY_MS,
      );
  }

  /**
   * Encrypts the message first, and sends the key to the members afterwards. In the opposite order, members who keep leaving and joining
   * would make every key outdated before a message uses it.
   */
  async function encrypt(groupId: GroupId, text: string, id?: string, former?: GroupCiphertext) {
    for (let tries = 1; ; tries++) {
      const { members } = sharing.mustBeOpen(groupId);
      const sk = await sharing.encrypt(groupId, text, id, former);
      await handOutKeys(groupId);
      const recipients = await sharing.readersOf(groupId, sk);
      // If a member was removed while the message was being encrypted, that person may have got its key. So encrypt the message again, with
      // a new key.
      const { bannedDids } = sharing.mustBeOpen(groupId);
      if (
        tries === MAX_ENCRYPTION_ATTEMPTS_PER_MESSAGE_IF_MEMBERS_ARE_REMOVED ||
        !members.some((did) => isBanned(bannedDids, did))
      )
        return { sk, recipients };
    }
  }

  const buildGroupFanout: GroupSending['buildGroupFanout'] = async (groupId, text, options = {}) => {
    const { notify, service, mentionedDids = [], earlierEnvelope: former, id } = options;
    const { session } = services;
    if (!session) throw new Error('Not connected');
    await readLog(groupId);
    const group = sharing.mustBeOpen(groupId);
    // A stranger has added the user to this group. By writing here, the user accepts that.
    if (group.standing) {
      await services.groupLogs.learn(groupId, { isAnswered: true });
      answered(groupId);
    }
    await untilMembersAreInLog(groupId);
    if (!services.groupLogs.logged(groupId)) throw new Error('The gateway has not confirmed the group yet');
    const { sk, recipients } = await encrypt(groupId, text, id, former?.sk as GroupCiphertext | undefined);
    const fanout = {
      type: 'GROUP_FANOUT' as const,
      id: sk.id,
      sender_did: session.identity.did,
      group_id: group.id,
      sk,
      timestamp: now(),
      suite_id: 'SENDER_KEYS_V1',
      // If a reader's copy of the group's log does not allow the sender to write, the reader's app reads the log up to this commit and
      // checks again.
      seq: services.groupLogs.seqOf(groupId),
      ...(notify === false && { notify }),
      ...(service && { service }),
      ...(mentionedDids.length && { mentioned_dids: mentionedDids }),
    };
    return { recipients, fanout };
  };

  return { readLog, buildGroupFanout };
}
