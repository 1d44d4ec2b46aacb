/**
 * Tells the devices of an account about each other, because an account is meant for one device at a time. The devices may be connected to
 * different gateways.
 */
import type { Did } from '../src/foundation/records';
import { type Connection, gatewayOf } from './connection';
import type { Siblings } from './siblings';
import type { Sockets } from './sockets';

/**
 * How long the account's other connections have to answer a ping. Those that do not are ignored: when a phone changes networks, its old
 * connection stays open for a while, although nobody uses it.
 */
const MAX_WAIT_FOR_PONG_OF_OTHER_DEVICE_MS = 3_000;

/**
 * A connection, described by its name and the id of its browser. `silentMs` is set if the connection broke without being closed, and says
 * for how long it had been silent.
 */
type Place = readonly [name: string, device: string | undefined, silentMs?: number];

const devicesIn = (places: Map<string, Place[1]>) => new Set([...places].map(([name, device]) => device ?? name));

type Deps = { siblings: Siblings; sockets(): Sockets; now(): number };

export function createOtherDevices({ siblings, sockets, now }: Deps) {
  /** For each connection to this gateway, the account's connections from other devices that have answered a ping or logged in since. */
  const others = new Map<string, Map<string, Place[1]>>();

  const tellCount = (name: string, known: Map<string, Place[1]>) =>
    sockets()
      .named(name)
      ?.send({ event: 'MULTI_SESSION_CONFLICT', active_count: 1 + devicesIn(known).size });

  function add(name: string, [other, device]: Place) {
    // The connection `name` has been closed meanwhile. The account's other device does not know this yet, so tell it.
    if (!sockets().named(name)) return tell('device left', other, [name, undefined]);
    const known = others.get(name) ?? new Map<string, Place[1]>();
    // When two devices connect at the same moment, each is told about the other twice. The second time is ignored.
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
      // If another tab of the same browser is still connected, the number of devices has not changed, so nobody needs to be told.
      if (devicesIn(known).size < before) tellCount(name, known);
      return;
    }
    others.delete(name);
    sockets().named(name)?.send({ event: 'MULTI_SESSION_OVER', silent_ms });
  }

  /**
   * Tells the connection `name` that another connection of its account has opened or closed. If `name` is connected to another gateway,
   * that gateway is asked to do it.
   */
  function tell(topic: 'device joined' | 'device left', name: string, place: Place) {
    if (gatewayOf(name) !== siblings.own) siblings.tell(topic, JSON.stringify([name, place]), gatewayOf(name));
    else if (topic === 'device joined') add(name, place);
    else remove(name, place[0], place[2]);
  }

  /**
   * Sends a ping to the account's other connections at this gateway. Those that answer are told about the new one, and the new one about
   * them. Tabs of the same browser are left out, because they are not another device.
   */
  function askThoseHere(did: Did, newcomer: Place) {
    const askedAt = now();
    for (const { name, device, ping } of sockets().of(did)) {
      if (name === newcomer[0] || (device && device === newcomer[1])) continue;
      ping(() => {
        if (now() - askedAt > MAX_WAIT_FOR_PONG_OF_OTHER_DEVICE_MS) return;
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
