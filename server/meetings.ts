/**
 * Passes signals between devices that know nothing of each other but a common id, which is made from a code. A device takes part by sending
 * a signal with this id, and then receives the signals that other devices send with it. The gateway cannot read them, and only remembers
 * which connections take part. Several gateways tell each other about their connections, so that each signal goes only to the gateways that
 * need it.
 */
import { readText } from '../src/foundation/readers';
import type { Chores } from './chores';
import {
  BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT,
  type Connection,
  type FrameHandlers,
  gatewayOf,
} from './connection';
import { memoryLimits } from './memoryLimits';
import type { Siblings } from './siblings';
import type { Sockets } from './sockets';

const SILENT_DEVICE_LEAVES_PAIRING_AFTER_MS = 600_000;
const MAX_OTHER_PAIRING_DEVICES_BEFORE_DROPPING_LONGEST_SILENT = 3;
const MAX_DEVICE_PAIRING_SIGNAL_BYTES = 16 * 1_024;
const isMeetingId = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

type Deps = { siblings: Siblings; chores: Chores; sockets(): Sockets; now(): number };

export function createMeetings({ siblings, chores, sockets, now }: Deps) {
  /** For each pairing id, the connections that have sent a signal with it, and when they last did so. The latest one is at the end. */
  const meetings = new Map<string, Map<string, number>>();
  const idsOf = new Map<string, Set<string>>();

  function leave(place: string, id: string) {
    const places = meetings.get(id);
    places?.delete(place);
    if (!places?.size) meetings.delete(id);
    const ids = idsOf.get(place);
    ids?.delete(id);
    if (!ids?.size) idsOf.delete(place);
  }

  function leaveAll(place: string) {
    for (const id of [...(idsOf.get(place) ?? [])]) leave(place, id);
  }

  function enter(place: string, id: string) {
    leave(place, id);
    const [oldest] = idsOf.get(place) ?? [];
    if (oldest && idsOf.get(place)!.size >= memoryLimits.meetings.most) leave(place, oldest);
    const places = meetings.get(id) ?? new Map<string, number>();
    const [longestSilent] = places.keys();
    if (longestSilent && places.size > MAX_OTHER_PAIRING_DEVICES_BEFORE_DROPPING_LONGEST_SILENT)
      leave(longestSilent, id);
    meetings.set(id, places.set(place, now()));
    idsOf.set(place, (idsOf.get(place) ?? new Set()).add(id));
  }

  const othersAt = (id: string, from: string) =>
    [...(meetings.get(id) ?? [])].flatMap(([place, at]) =>
      place === from || now() - at > SILENT_DEVICE_LEAVES_PAIRING_AFTER_MS ? [] : [place],
    );

  function tellThoseHere(id: string, from: string, data: string) {
    for (const place of othersAt(id, from)) sockets().named(place)?.send({ event: 'MEET', id, data });
  }

  const meet: FrameHandlers['Meet'] = (connection, { id, data }) => {
    const text = readText(data);
    if (!isMeetingId(id) || text === undefined || Buffer.byteLength(text) > MAX_DEVICE_PAIRING_SIGNAL_BYTES) return;
    const place = connection.name;
    enter(place, id);
    siblings.tell('meeting entered', `${place} ${id}`);
    const others = othersAt(id, place);
    connection.spend((others.length * text.length) / BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT);
    tellThoseHere(id, place, text);
    for (const gateway of new Set(others.map(gatewayOf)))
      if (gateway !== siblings.own) siblings.tell('meet', `${place} ${id} ${text}`, gateway);
  };

  siblings.hear('meeting entered', (text) => {
    const [place = '', id = ''] = text.split(' ');
    enter(place, id);
  });
  siblings.hear('meeting left', leaveAll);
  siblings.hear('meet', (text) => {
    const [place = '', id = ''] = text.split(' ', 2);
    tellThoseHere(id, place, text.slice(place.length + id.length + 2));
  });
  siblings.onGone((gateway) => {
    for (const place of idsOf.keys()) if (gatewayOf(place) === gateway) leaveAll(place);
  });

  chores.every(SILENT_DEVICE_LEAVES_PAIRING_AFTER_MS / 10, () => {
    for (const [id, places] of [...meetings])
      for (const [place, at] of [...places]) if (now() - at > SILENT_DEVICE_LEAVES_PAIRING_AFTER_MS) leave(place, id);
  });

  return {
    meet,
    left({ name }: Connection) {
      if (!idsOf.has(name)) return;
      leaveAll(name);
      siblings.tell('meeting left', name);
    },
  };
}
