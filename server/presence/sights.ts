/**
 * Keeps in memory what each connected person sees of others. It gets the rows from the database, but makes no queries, so everything here
 * is synchronous.
 */
import type { Did, PresenceMode, PresenceState } from '../../src/foundation/records';
import type { Connection } from '../connection';
import { storedLimits } from '../storedLimits';
import type { Row } from './lists';

export const HOUR_MS = 3_600_000;
/** Others no longer see people who were last online longer ago than this. */
const MAX_SHOWN_ABSENCE_HOURS = 72;

/** How a person appears: as online, as seen within the last hour, or by the time when they were last online. */
type Sight = 'online' | '1h' | number;
export type Person = {
  did: Did;
  /**
   * Connections that have said how this person wants to be seen. The person appears only after that, because somebody who has just hidden
   * would otherwise be visible for a moment.
   */
  shown: Set<Connection>;
  mode?: PresenceMode;
  /** Whom this person sees. Undefined until this was looked up for the first time. */
  sees?: Map<Did, Sight>;
  /**
   * A promise that is pending until the last change of this person has taken effect. The gateway answers the person's questions only after
   * that.
   */
  work?: Promise<void>;
  /** When the database was last told that this person is online. */
  notedAt: number;
};
/** For each person, how many others were told that this person came online or went offline. */
export type Told = Map<Did, number>;

type Deps = { now(): number; tell(viewer: Did, event: 'PEER_ONLINE' | 'PEER_OFFLINE', did: Did): void };

export function createSights({ now, tell }: Deps) {
  /** People who have set their presence or asked for that of others, and are still connected. */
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

  /** Changes how a person appears to a viewer. If they came online or went offline, the viewer is told, and `told` counts that. */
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
    return hours < MAX_SHOWN_ABSENCE_HOURS ? '3d' : undefined;
  }

  return {
    people,
    enter,

    /** Makes a person invisible to everybody but these viewers. */
    hide(did: Did, viewers: ReadonlySet<Did>, told: Told) {
      for (const viewer of people.values())
        if (viewer.sees?.has(did) && !viewers.has(viewer.did)) show(viewer, did, undefined, told);
    },

    /** Updates whom these people see. Returns the friends of each. */
    lookAround(dids: readonly Did[], { fuzzy, friends }: { fuzzy: Row[]; friends: Row[] }): Map<Did, Set<Did>> {
      const sights = new Map(dids.map((did) => [did, new Map<Did, Sight>()]));
      for (const rows of [fuzzy, friends])
        for (const row of rows) {
          const sight = sightOf(row);
          if (sight !== undefined) sights.get(row.viewer)!.set(row.did, sight);
        }
      for (const [did, sees] of sights) {
        const person = people.get(did);
        // An app asks for its first list of people itself, so it gets no events for the people on it.
        if (person?.sees)
          for (const other of [...person.sees.keys(), ...sees.keys()]) show(person, other, sees.get(other));
        else if (person) person.sees = sees;
      }
      const friendsOf = new Map(dids.map((did) => [did, new Set<Did>()]));
      for (const { viewer, did } of friends) friendsOf.get(viewer)!.add(did);
      return friendsOf;
    },

    /** Shows a person as online to their friends. */
    showTo(friends: ReadonlySet<Did>, did: Did, told: Told) {
      for (const friend of friends) {
        const viewer = people.get(friend);
        if (viewer) show(viewer, did, 'online', told);
      }
    },

    /** Updates how one person appears to another. */
    appear(row: Row, told: Told) {
      const viewer = people.get(row.viewer);
      if (!viewer?.sees) return;
      const isSeen = viewer.sees.has(row.did);
      // Nobody looked up who is a friend, because the lists have not changed. So the same people see this person as before.
      const is_friend = row.is_friend ?? isSeen;
      if (isSeen || is_friend || (row.mode === 'fuzzy' && viewer.sees.size < storedLimits.visible.most))
        show(viewer, row.did, sightOf({ ...row, is_friend }), told);
    },

    /** The list of people whom this person sees, as the JSON of its event, and its length. */
    listFor(did: Did): { text: string; length: number } {
      const sees = people.get(did)?.sees ?? new Map<Did, Sight>();
      // The JSON is put together by hand, because every app asks every few seconds, and objects would take twice the work.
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
