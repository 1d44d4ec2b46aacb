/** What each person here sees of the others, as the answers of the database say. Knows no database itself, and nothing here waits. */
import type { Did, PresenceMode, PresenceState } from '../../src/foundation/records';
import type { Connection } from '../connection';
import { storedLimits } from '../storedLimits';
import type { Row } from './lists';

export const HOUR_MS = 3_600_000;
/** Nobody is told about a longer absence. */
const MOST_HOURS = 72;

/** How somebody appears who is there, or when they were here last. */
type Sight = 'online' | '1h' | number;
export type Person = {
  did: Did;
  /** Connections that said how they want to be seen: before that, somebody who has just hidden would flash up. */
  shown: Set<Connection>;
  mode?: PresenceMode;
  /** Nothing before the first look. */
  sees?: Map<Did, Sight>;
  /** Until what they said last counts, they are not answered. */
  work?: Promise<void>;
  /** When the database last heard that this person is here. */
  notedAt: number;
};
/** How many had to be told of each. */
export type Told = Map<Did, number>;

type Deps = { now(): number; tell(viewer: Did, event: 'PEER_ONLINE' | 'PEER_OFFLINE', did: Did): void };

export function createSights({ now, tell }: Deps) {
  /** Those who said or asked something and are still connected. */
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

  /** Changes how somebody appears to a person here, and counts who had to be told. */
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
    return hours < MOST_HOURS ? '3d' : undefined;
  }

  return {
    people,
    enter,

    /** Nobody else sees them any more. */
    hide(did: Did, viewers: ReadonlySet<Did>, told: Told) {
      for (const viewer of people.values())
        if (viewer.sees?.has(did) && !viewers.has(viewer.did)) show(viewer, did, undefined, told);
    },

    /** These people have looked around anew. Answers who are friends of each. */
    lookAround(dids: readonly Did[], { fuzzy, friends }: { fuzzy: Row[]; friends: Row[] }): Map<Did, Set<Did>> {
      const sights = new Map(dids.map((did) => [did, new Map<Did, Sight>()]));
      for (const rows of [fuzzy, friends])
        for (const row of rows) {
          const sight = sightOf(row);
          if (sight !== undefined) sights.get(row.viewer)!.set(row.did, sight);
        }
      for (const [did, sees] of sights) {
        const person = people.get(did);
        // The app asks for the first list.
        if (person?.sees)
          for (const other of [...person.sees.keys(), ...sees.keys()]) show(person, other, sees.get(other));
        else if (person) person.sees = sees;
      }
      const friendsOf = new Map(dids.map((did) => [did, new Set<Did>()]));
      for (const { viewer, did } of friends) friendsOf.get(viewer)!.add(did);
      return friendsOf;
    },

    /** Friends see each other. */
    showTo(friends: ReadonlySet<Did>, did: Did, told: Told) {
      for (const friend of friends) {
        const viewer = people.get(friend);
        if (viewer) show(viewer, did, 'online', told);
      }
    },

    /** How one person appears to another now. */
    appear(row: Row, told: Told) {
      const viewer = people.get(row.viewer);
      if (!viewer?.sees) return;
      const isSeen = viewer.sees.has(row.did);
      // Whoever has changed no list is seen by the same people as before.
      const is_friend = row.is_friend ?? isSeen;
      if (isSeen || is_friend || (row.mode === 'fuzzy' && viewer.sees.size < storedLimits.visible.most))
        show(viewer, row.did, sightOf({ ...row, is_friend }), told);
    },

    /** The whole list for this person, as the text of its event, and how long it is. */
    listFor(did: Did): { text: string; length: number } {
      const sees = people.get(did)?.sees ?? new Map<Did, Sight>();
      // Written by hand, since every app asks every few seconds: as objects it would be twice the work.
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
