/**
 * Finds what the user has done but other people have not received yet, such as edits. These changes wait in several places, and each place
 * has an entry here. The compiler reports a new place without one.
 */
import type { Kv } from '../../device/kv';
import type { WaitingKey, WaitingKvKey } from '../../device/persistedNames';
import { normalizeDid } from '../../foundation/did';
import { readFields, readList } from '../../foundation/readers';
import { type PayloadJob, UNSENT_GROUP_SIGNALS_STORAGE_KEY } from '../../groups/keys/payloadOutbox';
import { declined, loadFriendRequests } from '../../messaging/contacts/friendRequests';
import type { WaitingControl } from '../../messaging/controlKinds';
import type { UploadJob } from '../../messaging/media/mediaOutbox';
import type { MessageOutboxEntry } from '../../messaging/sending/entryState';
import { createPersistentQueue, type QueueJob } from '../../messaging/sending/persistentQueue';
import { signalOf } from '../../messaging/sending/waitingSignals';
import { parsePeerControl } from '../../protocol/controlMessage';
import type { MomentsEvent } from '../../protocol/controls/momentsEvent';
import type { GroupSignalTag } from '../../protocol/groups/groupPayloads';
import { parsePayload } from '../../protocol/groups/parseGroupPayload';
import type { unheardTexts } from './texts';

/** The kinds of things that other people have not received yet. Each is named like its text in `unheardTexts`. */
export type Decision = Exclude<keyof typeof unheardTexts, 'lost'>;

const signals: Record<WaitingControl, Decision> = {
  react: 'reaction',
  expire: 'timer',
  recall: 'unsent',
  edit: 'edit',
};

const groupPayloads: Partial<Record<GroupSignalTag, Decision>> = { group_invite: 'invitation', group_join: 'joining' };

const momentsEvents: { [A in MomentsEvent['action']]: (event: Extract<MomentsEvent, { action: A }>) => Decision[] } = {
  post: () => ['post'],
  delete: () => ['deletedPost'],
  comment: () => ['comment'],
  del_comment: () => ['deletedComment'],
  like: ({ liked }) => [liked ? 'like' : 'formerLike'],
  // The app of a post's author tells others that a friend has taken back a like. The author has done nothing, so this does not count as
  // undelivered.
  del_like: () => [],
  // The app requests posts of friends and answers such requests without the user, so these signals do not count as undelivered.
  sync_req: () => [],
  sync_resp: () => [],
};

const jobsIn = <J extends QueueJob>(kv: Kv, key: WaitingKvKey) =>
  createPersistentQueue<J>(key, { kv, now: Date.now }).readAll();

const places: Record<WaitingKey, (kv: Kv) => Promise<readonly Decision[]>> = {
  async halvex_msg_outbox_v1(kv) {
    const entries = await jobsIn<MessageOutboxEntry>(kv, 'halvex_msg_outbox_v1');
    return entries.flatMap((entry): Decision[] => {
      if (entry.state.name === 'taken') return [];
      if (entry.notify !== false) return ['message'];
      // If the outbox entry contains neither a message nor a signal, it tells the members of a group its new invite link.
      const control = signalOf(entry);
      if (!control) return ['group'];
      // An edit that came too late does not count as undelivered, because nobody would accept it any more.
      if (entry.state.name === 'late') return [];
      return Object.hasOwn(signals, control.kind) ? [signals[control.kind as WaitingControl]] : [];
    });
  },

  halvex_scheduled_messages_v1: async (kv) => (await jobsIn(kv, 'halvex_scheduled_messages_v1')).map(() => 'later'),

  /**
   * Uploads of photos and files. If the app no longer tries to upload a file, it is left out, because its chat already says that it failed.
   */
  halvex_media_outbox_v1: async (kv) =>
    (await jobsIn<UploadJob>(kv, 'halvex_media_outbox_v1')).flatMap(({ isGivenUp }) => (isGivenUp ? [] : 'message')),

  halvex_pending_profile_avatar_v1: async (kv) => ((await kv.get('halvex_pending_profile_avatar_v1')) ? ['photo'] : []),

  halvex_friend_reqs_v1: async () => [
    ...loadFriendRequests().flatMap(({ unsent }) => (unsent ? ('friend' as const) : [])),
    ...declined.load().map(() => 'friend' as const),
  ],

  async halvex_groups_v1(kv) {
    const groups = await kv.getMany({ prefix: 'halvex_groups_v1:did:' });
    const kindOf = (own: unknown) => readFields(readFields(own)?.change)?.kind;
    const changes = [...groups.values()].flatMap((group) => readList(readFields(group)?.due, 1_000, kindOf) ?? []);
    return changes.map((kind) => (kind === 'leave' ? 'leaving' : 'group'));
  },

  async halvex_group_letters_v1(kv) {
    const groups = await kv.getMany({ prefix: 'halvex_groups_v1:did:' });
    // If the user has withdrawn a request to join a group, it does not count as undelivered, because it is not sent any more.
    const isOver = ({ asksFor }: PayloadJob) =>
      asksFor !== undefined &&
      readFields(readFields(groups.get(`halvex_groups_v1:${normalizeDid(asksFor)}`))?.user)?.is !== 'asking';
    return (await jobsIn<PayloadJob>(kv, UNSENT_GROUP_SIGNALS_STORAGE_KEY)).flatMap((job) =>
      isOver(job) ? [] : (groupPayloads[parsePayload(job.text).kind as GroupSignalTag] ?? []),
    );
  },

  halvex_moments_outbox_v1: async (kv) =>
    (await jobsIn<QueueJob & { text: string }>(kv, 'halvex_moments_outbox_v1')).flatMap(({ text }) => {
      const event = parsePeerControl(text);
      return event?.kind === 'moments' ? momentsEvents[event.action](event as never) : [];
    }),
};

/**
 * Counts what other people have not received yet, such as messages, edits and friend requests, by kind. If one of the lists in `places`
 * cannot be read, it is left out.
 */
export async function findUnheard(kv: Kv): Promise<Map<Decision, number>> {
  const found = await Promise.all(Object.values(places).map((look) => look(kv).catch(() => [])));
  const counts = new Map<Decision, number>();
  for (const decision of found.flat()) counts.set(decision, (counts.get(decision) ?? 0) + 1);
  return counts;
}
