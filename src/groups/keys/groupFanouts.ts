/** Encrypts what goes to a whole group: for those who belong to it at this moment, with a key that all of them have or get. */
import type { GroupCiphertext } from '../../crypto/actions';
import { toDidSet } from '../../foundation/did';
import type { GroupId } from '../../foundation/records';
import type { GroupSending } from '../../messaging/sending/sendingPorts';
import { isBanned } from '../../protocol/groups/bans';
import type { GroupDeps } from '../groupServices';
import type { KeySharing } from './keySharing';

/**
 * How long a message waits until its readers have its key. Those who lack it by then get it right behind. People who never had a key of the
 * user may be invented, and would hold up every message.
 */
const KEYS_WAIT_MS = 5_000;
const NEW_MEMBERS_WAIT_MS = 500;
/** A member may be removed at each try. */
const MOST_TRIES = 3;
/** How long it waits until the log names the people whom the user has just added: they drop what comes earlier. */
const NAMES_WAIT_MS = 5_000;
/** A gateway that does not answer must not hold up what else waits. */
const LOG_WAIT_MS = 15_000;

/** False when it took longer. */
function inTime(work: Promise<unknown>, ms: number): Promise<boolean> {
  return new Promise((done, fail) => {
    const timer = setTimeout(() => done(false), ms);
    work.then(() => done(true), fail).finally(() => clearTimeout(timer));
  });
}

/** `answered`: the user writes for the first time where strangers have brought them in. */
export function createGroupFanouts(
  { store, services, now }: GroupDeps,
  sharing: KeySharing,
  answered: (groupId: GroupId) => void,
) {
  /** After connecting nothing is sent to a group before its log was read. */
  async function readLog(groupId: GroupId): Promise<void> {
    const isRead = await inTime(services.groupLogs.whenRead(groupId), LOG_WAIT_MS);
    if (!isRead || services.groupLogs.needsUpdate(groupId)) throw new Error('The log of the group was not read yet');
  }

  /** Only for those who are members now: where many people follow a link, the log always lacks the latest of them. */
  function untilNamed(groupId: GroupId): Promise<void> {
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
      const timer = setTimeout(finish, NAMES_WAIT_MS);
      const stop = store.subscribe(() => isNamed() && finish());
    });
  }

  async function handOutKeys(groupId: GroupId): Promise<void> {
    const isDone = await inTime(sharing.finish([groupId]), NEW_MEMBERS_WAIT_MS);
    if (!isDone) await inTime(sharing.finishKnown(groupId), KEYS_WAIT_MS - NEW_MEMBERS_WAIT_MS);
  }

  /** Encrypted first: where members come and go without end, each key that is handed over before is old by then. */
  async function encrypt(groupId: GroupId, text: string, id?: string, former?: GroupCiphertext) {
    for (let tries = 1; ; tries++) {
      const { members } = sharing.mustBeOpen(groupId);
      const sk = await sharing.encrypt(groupId, text, id, former);
      await handOutKeys(groupId);
      const recipients = await sharing.readersOf(groupId, sk);
      // Somebody who was removed meanwhile may have been handed the key.
      const { bannedDids } = sharing.mustBeOpen(groupId);
      if (tries === MOST_TRIES || !members.some((did) => isBanned(bannedDids, did))) return { sk, recipients };
    }
  }

  const buildGroupFanout: GroupSending['buildGroupFanout'] = async (groupId, text, options = {}) => {
    const { notify, service, mentionedDids = [], former, id } = options;
    const { session } = services;
    if (!session) throw new Error('Not connected');
    await readLog(groupId);
    const group = sharing.mustBeOpen(groupId);
    // Whoever writes there wants to belong to it.
    if (group.standing) {
      await services.groupLogs.learn(groupId, { isAnswered: true });
      answered(groupId);
    }
    await untilNamed(groupId);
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
      // Whoever has not read so far reads on before they judge it.
      seq: services.groupLogs.seqOf(groupId),
      ...(notify === false && { notify }),
      ...(service && { service }),
      ...(mentionedDids.length && { mentioned_dids: mentionedDids }),
    };
    return { recipients, fanout };
  };

  return { readLog, buildGroupFanout };
}
