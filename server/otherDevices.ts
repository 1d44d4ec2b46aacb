/** An account is meant for one device at a time. If it is connected on several, each of them is told, whichever gateways they use. */
import type { Did } from '../src/foundation/records';
import { type Connection, gatewayOf } from './connection';
import type { Siblings } from './siblings';
import type { Sockets } from './sockets';

/**
 * Only connections that answer a ping within three seconds count as other devices, because a phone that changed networks leaves a dead
 * connection behind.
 */
const PONG_TIMEOUT_MS = 3_000;

/** A connection's name and the id of its browser. If the connection broke without being closed, also for how long it had been silent. */
type Place = readonly [name: string, device: string | undefined, silentMs?: number];

const devicesIn = (places: Map<string, Place[1]>) => new Set([...places].map(([name, device]) => device ?? name));

type Deps = { siblings: Siblings; sockets(): Sockets; now(): number };

export function createOtherDevices({ siblings, sockets, now }: Deps) {
  /** For each connection here, the other connections of the same account that have answered. */
  const others = new Map<string, Map<string, Place[1]>>();

  const tellCount = (name: string, known: Map<string, Place[1]>) =>
    sockets()
      .named(name)
      ?.send({ event: 'MULTI_SESSION_CONFLICT', active_count: 1 + devicesIn(known).size });

  function add(name: string, [other, device]: Place) {
    // This connection has closed meanwhile, which the other device cannot know.
    if (!sockets().named(name)) return tell('device left', other, [name, undefined]);
    const known = others.get(name) ?? new Map<string, Place[1]>();
    // Two devices that connect at the same moment are announced to each other twice.
    if (known.has(other)) return;
    others.set(name, known.set(other, device));
    tellCount(name, known);
  }

  function remove(name: string, other: string, silent_ms?: number) {
    const known = others.get(name);
    if (!known?.has(other)) return;
    const before = devicesIn(known).size;
    known.delete(other);
    if (known.size) {
      // Nothing is sent if another tab of the same browser is still connected.
      if (devicesIn(known).size < before) tellCount(name, known);
      return;
    }
    others.delete(name);
    sockets().named(name)?.send({ event: 'MULTI_SESSION_OVER', silent_ms });
  }

  /** Tells the connection `name` about another connection of its account. If `name` is at another gateway, the message goes there. */
  function tell(topic: 'device joined' | 'device left', name: string, place: Place) {
    if (gatewayOf(name) !== siblings.own) siblings.tell(topic, JSON.stringify([name, place]), gatewayOf(name));
    else if (topic === 'device joined') add(name, place);
    else remove(name, place[0], place[2]);
  }

  /**
   * Asks the account's other connections for an answer. Tabs of the same browser are left out: they are about to disconnect, or cannot
   * because they are frozen.
   */
  function askThoseHere(did: Did, newcomer: Place) {
    const askedAt = now();
    for (const { name, device, ping } of sockets().of(did)) {
      if (name === newcomer[0] || (device && device === newcomer[1])) continue;
      ping(() => {
        if (now() - askedAt > PONG_TIMEOUT_MS) return;
        add(name, newcomer);
        tell('device joined', newcomer[0], [name, device]);
      });
    }
  }

  siblings.hear('login', (text) => askThoseHere(...(JSON.parse(text) as [Did, Place])));
  siblings.hear('device joined', (text) => add(...(JSON.parse(text) as [string, Place])));
  siblings.hear('device left', (text) => {
    const [name, [other, , silentMs]] = JSON.parse(text) as [string, Place];
    remove(name, other, silentMs);
  });
  siblings.onGone((gateway) => {
    for (const [name, known] of others)
      for (const other of known.keys()) if (gatewayOf(other) === gateway) remove(name, other);
  });

  return {
    joined({ did, name, device }: Connection) {
      askThoseHere(did, [name, device]);
      siblings.tell('login', JSON.stringify([did, [name, device]]));
    },
    left({ name, device, silentMs }: Connection) {
      const known = others.get(name);
      others.delete(name);
      for (const other of known?.keys() ?? []) tell('device left', other, [name, device, silentMs()]);
    },
  };
}
