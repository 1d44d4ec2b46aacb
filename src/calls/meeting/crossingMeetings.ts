/**
 * Several people of a group may begin a meeting in the same moment and would wait for each other. All of them find the same answer
 * to which one goes on, and whoever has come to another one follows its host.
 */
import type { Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { isBlocked } from '../../messaging/contacts/blocklist';
import type { Meeting } from './meeting';
import type { MeetingBanners } from './meetingBanners';
import type { MeetingBanner, MeetingUi } from './meetingState';

/** An older announcement leads nobody anywhere, and an older meeting that has people stays where it is. */
export const NEWS_MS = 60_000;
/** An app announces a meeting as soon as its microphone is open. A start that is older by then may be invented. */
const ANNOUNCED_WITHIN_MS = 10_000;
/** By then everybody who is in a meeting has offered a connection to whoever joins. */
const ALL_ANSWER_MS = 5_000;

/** What the rest of the service lends to whoever hears of meetings. */
export type MeetingRoom = {
  store: Store;
  now(): number;
  banners: MeetingBanners;
  current(): Meeting | null;
  change(meeting: Meeting, next: (ui: MeetingUi) => Partial<MeetingUi>): void;
  tearDown(meeting: Meeting): void;
  announce(meeting: Meeting): void;
  moveTo(banner: MeetingBanner): Promise<void>;
  removeParticipant(meeting: Meeting, did: Did): void;
};

type Deps = Pick<MeetingRoom, 'store' | 'now' | 'current' | 'moveTo' | 'announce'>;

const isEarlier = (one: MeetingBanner, other: MeetingBanner) =>
  one.startedAt < other.startedAt || (one.startedAt === other.startedAt && one.hostDid < other.hostDid);

export function createCrossingMeetings({ store, now, current, moveTo, announce }: Deps) {
  /** What was announced lately, the earliest first, whichever the user is in. */
  let heard: readonly { banner: MeetingBanner; at: number }[] = [];

  const isNews = (at: number) => now() - at < NEWS_MS;
  const isLoose = (one: MeetingBanner) => one.participantCount === 1 || isNews(one.startedAt);
  const countHere = () => store.get().meetingUi?.participants.length ?? 1;

  /** Meetings whose host was told of this one though their claim to be earlier did not count. */
  const answered = new Set<string>();
  /** A host whom the user has blocked leads them nowhere. */
  const isFollowed = ({ hostDid }: MeetingBanner) => !isBlocked(store.get().blockedPeers, hostDid);

  /**
   * Whoever could claim any start would take everybody along and could end their meeting. The user may also hear late of an old meeting,
   * for example when they have just opened the app: they go there if nobody is with them yet.
   */
  function settleBelated(meeting: Meeting, other: MeetingBanner) {
    if (countHere() === 1) return void moveTo(other);
    // Once: the other app may answer in the same way.
    if (answered.has(other.meetingId)) return;
    answered.add(other.meetingId);
    announce(meeting);
  }

  /** The later one goes, unless it has people and has lasted. Then the earlier one does, where somebody waits alone. */
  function settle(meeting: Meeting, other: MeetingBanner) {
    const mine = { ...meeting.about, participantCount: countHere() };
    const whoGoes = (isEarlier(other, mine) ? [mine, other] : [other, mine]).find(isLoose);
    if (whoGoes === mine) void moveTo(other);
    else if (whoGoes) announce(meeting);
  }

  /** The host decides about a meeting. The user leaves somebody else's only when nobody is there any more. */
  function leaveEmpty(meeting: Meeting, other: MeetingBanner) {
    const goWhereOthersAre = () => {
      const isThere = heard.some(({ banner }) => banner.meetingId === other.meetingId && isFollowed(banner));
      if (meeting === current() && countHere() === 1 && isThere) void moveTo(other);
    };
    setTimeout(goWhereOthersAre, meeting.wantedAt + ALL_ANSWER_MS - now());
  }

  return {
    /** `at`: when the gateway took the word, `firstAt` when it took the first one about this meeting. */
    hear(banner: MeetingBanner, at: number, firstAt: number): void {
      if (!isNews(at) || !isFollowed(banner)) return;
      // Nobody holds two.
      heard = [...heard.filter((one) => !sameDid(one.banner.hostDid, banner.hostDid)), { banner, at }]
        .filter((one) => isNews(one.at))
        .sort((one, other) => (isEarlier(one.banner, other.banner) ? -1 : 1));
      const meeting = current();
      if (meeting?.about.groupId !== banner.groupId || meeting.about.meetingId === banner.meetingId) return;
      const { hostDid } = meeting.about;
      const isBelated = firstAt - banner.startedAt > ANNOUNCED_WITHIN_MS;
      if (sameDid(hostDid, store.get().myIdentity?.did)) (isBelated ? settleBelated : settle)(meeting, banner);
      // Whoever closes the page finds no way back, and begins anew.
      else if (sameDid(hostDid, banner.hostDid) && isEarlier(meeting.about, banner)) void moveTo(banner);
      else leaveEmpty(meeting, banner);
    },

    forget(isOver: (banner: MeetingBanner) => boolean): void {
      heard = heard.filter(({ banner }) => !isOver(banner));
    },

    /** Where the host of a meeting has gone that has ended a moment after it began. */
    next: ({ groupId, startedAt }: MeetingBanner): MeetingBanner | undefined =>
      isNews(startedAt)
        ? heard.find(({ banner, at }) => banner.groupId === groupId && isNews(at) && isFollowed(banner))?.banner
        : undefined,
  };
}
