/** The list of running meetings in the user's groups. It is kept when the page reloads, so that the user can return to their meeting. */
import { readSession, writeSession } from '../../device/sessionStore';
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import {
  parseFields,
  readBoolean,
  readDid,
  readFields,
  readGroupId,
  readList,
  readText,
  readTime,
  readWhole,
} from '../../foundation/readers';
import type { GroupId } from '../../foundation/records';
import type { MeetingBanner } from './meetingState';

const MEETING_BANNERS_SESSION_STORAGE_KEY = 'halvex_meeting_banners_v1';
const MAX_MEETING_BANNERS_READ_FROM_STORAGE_OR_TAB = 200;

function readBanner(value: unknown): MeetingBanner | undefined {
  const fields = readFields(value);
  const texts = ['meetingId', 'groupName', 'hostName'].map((name) => readText(fields?.[name]));
  const [meetingId, groupName, hostName] = texts;
  const [groupId, hostDid] = [readGroupId(fields?.groupId), readDid(fields?.hostDid)];
  const [participantCount, startedAt] = [readWhole(fields?.participantCount), readTime(fields?.startedAt)];
  if (!fields || !meetingId || !groupId || !hostDid || participantCount === undefined || !startedAt) return undefined;
  return {
    ...{ meetingId, groupId, groupName: groupName ?? '', hostDid, hostName: hostName ?? '' },
    ...{ mode: fields.mode === 'video' ? 'video' : 'audio', participantCount, startedAt },
    countsMe: readBoolean(fields.countsMe),
  };
}

export type MeetingBanners = ReturnType<typeof createMeetingBanners>;

export function createMeetingBanners(store: Store) {
  const write = () => JSON.stringify({ banners: Object.values(store.get().activeBanners) });
  const show = (banners: readonly MeetingBanner[]) =>
    store.set('activeBanners', Object.fromEntries(banners.map((banner) => [banner.groupId, banner])));

  function change(next: (banners: readonly MeetingBanner[]) => readonly MeetingBanner[]) {
    const old = Object.values(store.get().activeBanners);
    const banners = next(old);
    if (banners.length === old.length && banners.every((banner, at) => banner === old[at])) return;
    show(banners);
    writeSession(MEETING_BANNERS_SESSION_STORAGE_KEY, write());
  }
  const read = (text: string) =>
    readList(parseFields(text)?.banners, MAX_MEETING_BANNERS_READ_FROM_STORAGE_OR_TAB, readBanner) ?? [];

  return {
    get: (groupId: GroupId): MeetingBanner | undefined => store.get().activeBanners[normalizeDid(groupId)],

    put: (banner: MeetingBanner): void =>
      change((all) => [...all.filter(({ groupId }) => groupId !== banner.groupId), banner]),

    removeWhere: (isOver: (banner: MeetingBanner) => boolean): void =>
      change((all) => all.filter((banner) => !isOver(banner))),

    load: (): void => show(read(readSession(MEETING_BANNERS_SESSION_STORAGE_KEY) ?? '')),

    /** The banners of all running meetings as JSON, for the other tabs. They pass this text to `take`, which replaces their own banners. */
    write,
    take: (text: string): void => change(() => read(text)),

    /**
     * Removes the banners of all meetings from the screen when the account is closed. The stored list of banners stays for the next start,
     * and is deleted with all other data when the user signs out.
     */
    hide: (): void => store.set('activeBanners', {}),
  };
}
