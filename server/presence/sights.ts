/**
 * Keeps in memory whose presence each connected person can see. The data comes from the database, but this code makes no queries itself, so
 * all its functions are synchronous.
 */
import type { Did, PresenceMode, PresenceState } from '../../src/foundation/records';
import type { Connection } from '../connection';
import { storedLimits } from '../storedLimits';
import type { Row } from './lists';

export const HOUR_MS = 3_600_000;
/** If a person was last online longer ago than this, others no longer see when. */
const TELL_NOTHING_ABOUT_LAST_SEEN_AFTER_HOURS = 72;

/** How a person appears to another one: as online, as seen within the last hour, or by a time, which is when they were last online. */
type Sight = 'online' | '1h' | number;
export type Person = {
  did: Did;
  /**
   * The connections on which this person has said how they want to be seen. Until there is one, the person does not appear as online.
   * Otherwise, a person who has just chosen to be hidden would be visible for a moment.
   */
  shown: Set<Connection>;
  mode?: PresenceMode;
  /** The people whose presence this person can see, the same on all connections. Undefined until they are looked up for the first time. */
  sees?: Map<Did, Sight>;
  /**
   * Pending while the gateway handles a change of this person's presence settings, or looks up for the first time whom they can see. If the
   * person asks meanwhile who is online, the answer is sent afterwards.
   */
  work?: Promise<void>;
  /** When the gateway last stored in the database that this person is online. */
  notedAt: number;
};
/** For each person who came online or went offline, how many others were told so. */
export type Told = Map<Did, number>;

type Deps = { now(): number; tell(viewer: Did, event: 'PEER_ONLINE' | 'PEER_OFFLINE', did: Did): void };

export function createSights({ now, tell }: Deps) {
  /** The connected people who have told the gateway how they want to be seen, or have asked who is online. */
  const people = new Map<Did, Person>();

  function enter(did: Did): Person {
    const known = people.get(did);
    if (known) return known;
    const person: Person = { did, shown: new Set(), notedAt: now() };
    people.set(did, person);
    return person;
  }

  function sightOf({ did, mode, last_seen, is_here, is_friend }: Row): Sight | undefined {
    if (mode === 'hidden' || (mode === 'mutual' && !is_friend)) return undefined;
    if (!is_here && !people.get(did)?.shown.size) return last_seen;
    return mode === 'mutual' ? 'online' : '1h';
  }

  /**
   * Changes what a viewer sees of the presence of the person `did`. If that person came online or went offline, the viewer is told. `told`
   * counts for each person how many viewers were told.
   */
  function show(viewer: Person, did: Did, sight: Sight | undefined, told?: Told) {
    if (!viewer.sees) return;
    const before = viewer.sees.get(did);
    if (sight === undefined) viewer.sees.delete(did);
    else viewer.sees.set(did, sight);
    if ((before === 'online') === (sight === 'online')) return;
    tell(viewer.did, sight === 'online' ? 'PEER_ONLINE' : 'PEER_OFFLINE', did);
    told?.set(did, (told.get(did) ?? 0) + 1);
  }

  function stateOf(sight: Sight): PresenceState | undefined {
    if (typeof sight === 'string') return sight;
    const hours = (now() - sight) / HOUR_MS;
    if (hours < 1) return '1h';
    if (hours < 24) return 'today';
    return hours < TELL_NOTHING_ABOUT_LAST_SEEN_AFTER_HOURS ? '3d' : undefined;
  }

  return {
    people,
    enter,

    /** Hides from everybody except these viewers whether a person is online. */
    hide(did: Did, viewers: ReadonlySet<Did>, told: Told) {
      for (const viewer of people.values())
        if (viewer.sees?.has(did) && !viewers.has(viewer.did)) show(viewer, did, undefined, told);
    },

    /**
     * For each of the people `dids`, replaces the list of others whose presence this person can see. Returns, for each of them, the friends
     * in that list.
     */
    lookAround(dids: readonly Did[], { fuzzy, friends }: { fuzzy: Row[]; friends: Row[] }): Map<Did, Set<Did>> {
      const sights = new Map(dids.map((did) => [did, new Map<Did, Sight>()]));
      for (const rows of [fuzzy, friends])
        for (const row of rows) {
          const sight = sightOf(row);
          if (sight !== undefined) sights.get(row.viewer)!.set(row.did, sight);
        }
      for (const [did, sees] of sights) {
        const person = people.get(did);
        // If the app has no list of online people yet, it has just requested one, and gets it as the answer. So no events are sent about
        // the people in this first list.
        if (person?.sees)
          for (const other of [...person.sees.keys(), ...sees.keys()]) show(person, other, sees.get(other));
        else if (person) person.sees = sees;
      }
      const friendsOf = new Map(dids.map((did) => [did, new Set<Did>()]));
      for (const { viewer, did } of friends) friendsOf.get(viewer)!.add(did);
      return friendsOf;
    },

    /** Shows a person as online to these friends, if the friends are connected to this gateway. */
    showTo(friends: ReadonlySet<Did>, did: Did, told: Told) {
      for (const friend of friends) {
        const viewer = people.get(friend);
        if (viewer) show(viewer, did, 'online', told);
      }
    },

    /** Updates how one person's presence appears to another person, by a row from the database. */
    appear(row: Row, told: Told) {
      const viewer = people.get(row.viewer);
      if (!viewer?.sees) return;
      const isSeen = viewer.sees.has(row.did);
      // `is_friend` is null if this person has only connected or disconnected. Then nobody has changed a list of friends, so those who
      // could see the person's presence before may still see it.
      const is_friend = row.is_friend ?? isSeen;
      if (isSeen || is_friend || (row.mode === 'fuzzy' && viewer.sees.size < storedLimits.visible.most))
        show(viewer, row.did, sightOf({ ...row, is_friend }), told);
    },

    /** Returns the event with the list of people who are online, as JSON text, and the length of the list. `did`: who gets the event. */
    listFor(did: Did): { text: string; length: number } {
      const sees = people.get(did)?.sees ?? new Map<Did, Sight>();
      // The answer that says who is online is put together as text, because every open app requests it every 15 seconds, and
      // `JSON.stringify` would take twice as long.
      let peers = '';
      let presence = '';
      for (const [other, sight] of sees) {
        const state = stateOf(sight);
        if (state) presence += `,{"did":"${other}","state":"${state}"}`;
        if (state === 'online') peers += `,"${other}"`;
      }
      const text = `{"event":"ONLINE_PEERS","peers":[${peers.slice(1)}],"presence":[${presence.slice(1)}]}`;
      return { text, length: sees.size };
    },
  };
}
