/**
 * Two devices that have nothing but a code in common: whoever names the same id hears what the others send. The gateway can read
 * none of it, and keeps nothing but who was there.
 */
import { readText } from '../src/foundation/readers';
import type { Chores } from './chores';
import { BYTES_AS_A_FRAME, type Connection, type FrameHandlers } from './sockets';

const STAY_MS = 600_000;
const MOST_OTHERS = 3;
const MOST_DATA = 16 * 1_024;
/** Of one connection at once. */
const MOST_MEETINGS = 8;
const isMeetingId = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

type Deps = { chores: Chores; now(): number };

export function createMeetings({ chores, now }: Deps) {
  /** When each connection last named the id, the latest at the end. */
  const meetings = new Map<string, Map<Connection, number>>();
  const idsOf = new Map<Connection, Set<string>>();

  function leave(connection: Connection, id: string) {
    const places = meetings.get(id);
    places?.delete(connection);
    if (!places?.size) meetings.delete(id);
    const ids = idsOf.get(connection);
    ids?.delete(id);
    if (!ids?.size) idsOf.delete(connection);
  }

  function enter(connection: Connection, id: string) {
    leave(connection, id);
    const [oldest] = idsOf.get(connection) ?? [];
    if (oldest && idsOf.get(connection)!.size >= MOST_MEETINGS) leave(connection, oldest);
    const places = meetings.get(id) ?? new Map<Connection, number>();
    const [longestSilent] = places.keys();
    if (longestSilent && places.size > MOST_OTHERS) leave(longestSilent, id);
    meetings.set(id, places.set(connection, now()));
    idsOf.set(connection, (idsOf.get(connection) ?? new Set()).add(id));
    return places;
  }

  const meet: FrameHandlers['Meet'] = (connection, { id, data }) => {
    const text = readText(data);
    if (!isMeetingId(id) || text === undefined || Buffer.byteLength(text) > MOST_DATA) return;
    for (const [other, at] of enter(connection, id)) {
      if (other === connection || now() - at > STAY_MS) continue;
      connection.spend(text.length / BYTES_AS_A_FRAME);
      other.send({ event: 'MEET', id, data: text });
    }
  };

  chores.every(STAY_MS / 10, () => {
    for (const [id, places] of [...meetings])
      for (const [connection, at] of [...places]) if (now() - at > STAY_MS) leave(connection, id);
  });

  return {
    meet,
    left(connection: Connection) {
      for (const id of [...(idsOf.get(connection) ?? [])]) leave(connection, id);
    },
  };
}
