/*
 * Plays random schedules between two simulated devices and checks that texts arrive unharmed and
 * that the devices end up on a common session. A world holds what surrounds the engines: a shared
 * clock, the published key bundles, the mail in transit and each device's stored state. Steps
 * picked by chance act on that world, and sending and delivering store the engine's changes at
 * once, so a restart can continue from the disk. One test allows only steps that must lose no
 * readable message, while the other also destroys or rolls back state and asks only for recovery.
 */
import { expect, test } from 'vitest';
import { type CryptoEngine, createCryptoEngine, join_sessions } from './CryptoEngine';
import { type Chance, changeOneCharacter, createChance, runSchedules } from './testing/chance';
import './testing/ready';

const HOUR_MS = 3_600_000;

/** One person's device, with the parts of the app that surround the crypto core. */
type Side = {
  did: string;
  engine: CryptoEngine;
  /** What this device has stored. A restart reads it. */
  disk: { identity: string; peer_keys: string; sessions: Record<string, string>; shown: string[] };
  backups: Side['disk'][];
  /**
   * Starts at 0, far before the world's clock, so the first failure can be answered with a reset
   * at once.
   */
  resetAt: number;
};
type SentMessage = { to: Side; envelope: string; text: string };

const setUp = createChance(1);
/**
 * The identities are made once and shared by all schedules. Each world loads them into new
 * engines, so no session carries over.
 */
const identities = ['A', 'B'].map((nickname) => {
  const engine = createCryptoEngine({ random: setUp.bytes, now: () => 0 });
  engine.generate_identity(nickname);
  return engine.export_identity();
});

function createWorld(chance: Chance) {
  let time = 1_700_000_000_000;
  let texts = 0;
  const bundles = new Map<string, string>();
  const inTransit: SentMessage[] = [];
  const delivered: SentMessage[] = [];
  const failures: string[] = [];

  const newEngine = () => createCryptoEngine({ random: chance.bytes, now: () => time });
  const sides = identities.map((identity): Side => {
    const engine = newEngine();
    const { did } = JSON.parse(engine.load_identity(identity));
    bundles.set(did, engine.public_bundle());
    return { did, engine, disk: { identity, peer_keys: '{}', sessions: {}, shown: [] }, backups: [], resetAt: 0 };
  });
  const other = (side: Side) => sides.find((candidate) => candidate !== side)!;

  function store({ engine, disk }: Side) {
    // Only changed sessions are reported, and null marks a deleted one. They are therefore merged
    // by name, because replacing the whole record would lose the unchanged sessions.
    const { sessions, ...rest } = engine.take_changes();
    Object.assign(disk, rest);
    for (const [name, text] of Object.entries(sessions)) {
      if (text === null) delete disk.sessions[name];
      else disk.sessions[name] = text;
    }
  }
  /** Restarts the device from its stored state, and publishes its key bundle, as the app does at every login. */
  function restart(side: Side) {
    side.engine = newEngine();
    side.engine.load_identity(side.disk.identity);
    side.engine.import_peer_keys(side.disk.peer_keys);
    side.engine.import_sessions(join_sessions(side.disk.sessions));
    publish(side);
  }
  function publish(side: Side) {
    side.engine.ensure_prekeys();
    store(side);
    bundles.set(side.did, side.engine.public_bundle());
  }
  function send(from: Side, isReset = false): SentMessage {
    const to = other(from);
    const text = `${isReset ? 'reset' : 'text'} ${++texts}`;
    const bundle = bundles.get(to.did)!;
    const envelope = isReset
      ? from.engine.reset_session(to.did, bundle, text)
      : from.engine.encrypt(to.did, from.engine.has_session(to.did) ? '' : bundle, text);
    // The advanced ratchet is stored before the envelope can be delivered. Without this, a restart
    // would go back and encrypt another text with the same message key.
    store(from);
    const mail = { to, envelope, text };
    inTransit.push(mail);
    return mail;
  }
  function deliver(mail: SentMessage) {
    const { to, envelope, text } = mail;
    // Read from the disk, so a restored backup also forgets the texts shown after it was made, and
    // these may then be shown again.
    const wasShown = to.disk.shown.includes(text);
    delivered.push(mail);
    let shown: string;
    try {
      shown = to.engine.decrypt(envelope);
    } catch (error) {
      const { message } = error as Error;
      if (message === 'duplicate message rejected') expect(wasShown, 'only repeats are dropped in silence').toBe(true);
      else expect(message).toMatch(/^(session not established|decryption failure or authentication tag mismatch)$/);
      // A failed repeat costs the user nothing, so it counts as no failure and asks for no reset.
      if (wasShown) return;
      failures.push(`${text}: ${message}`);
      // Limits each device to one reset per hour, or a run of unreadable messages would each
      // trigger one. After a reset at time t, a failure at t + 3,599,999 ms sends nothing, but one
      // at t + 3,600,000 ms does.
      if (time - to.resetAt < HOUR_MS) return;
      to.resetAt = time;
      send(to, true);
      return;
    }
    expect(shown).toBe(text);
    expect(wasShown, 'a text arrives once').toBe(false);
    to.disk.shown.push(text);
    // Any other type may have begun a session and used up a one-time key, so the bundle is
    // published anew. Publishing also stores the changes.
    if (JSON.parse(envelope).type === 'MESSAGE') store(to);
    else publish(to);
  }
  // Removes a random message, which is how mail gets reordered. Callers must check that something
  // is in transit.
  const take = () => inTransit.splice(chance.below(inTransit.length), 1)[0]!;

  return {
    sides,
    inTransit,
    delivered,
    failures,
    other,
    store,
    restart,
    publish,
    send,
    deliver,
    take,
    wait: (ms: number) => {
      time += ms;
    },
  };
}
type World = ReturnType<typeof createWorld>;
type Step = (world: World, side: Side, chance: Chance) => void;

const usual: Record<string, Step> = {
  write: ({ send }, side) => void send(side),
  writeSome({ send }, side, chance) {
    for (let n = chance.below(6); n > 0; n--) send(side);
  },
  deliverAny({ inTransit, deliver, take }) {
    if (inTransit.length) deliver(take());
  },
  deliverNearlyAll({ inTransit, deliver, take }) {
    // Leaves one message behind, which can then arrive after many later ones.
    while (inTransit.length > 1) deliver(take());
  },
  repeat({ delivered, deliver }, _, chance) {
    if (delivered.length) deliver(chance.pick(delivered));
  },
  lose({ inTransit, take }) {
    if (inTransit.length) take();
  },
  restart: ({ restart }, side) => restart(side),
  rotate({ publish, wait }, side) {
    side.engine.rotate_signed_prekey();
    publish(side);
    wait(HOUR_MS);
  },
  tamper({ inTransit }, _, chance) {
    if (!inTransit.length) return;
    const { to, envelope } = chance.pick(inTransit);
    const changed = changeOneCharacter(envelope, chance);
    expect(() => to.engine.decrypt(changed), changed).toThrow();
    // Other steps have already stored their changes, so anything reported here would come from the
    // failed decryption. The unchanged envelope stays in transit and must still be readable later.
    expect(to.engine.take_changes(), 'a failure changes nothing').toEqual({ sessions: {} });
  },
};
/** The test rarely runs steps that make the devices begin new sessions, because a device keeps only twelve with each person. */
const rare: Record<string, Step> = {
  reset: ({ send }, side) => void send(side, true),
  // Messages in transit must survive this, because the first test uses the step and accepts no
  // failures.
  drop({ other, store }, side) {
    side.engine.drop_session(other(side).did);
    store(side);
  },
};
const harmful: Record<string, Step> = {
  loseSessions({ restart }, side) {
    side.disk.sessions = {};
    restart(side);
  },
  // Copied, because storing changes the disk object in place. Restoring copies again, so that one
  // backup can be used several times.
  backUp: (_, side) => void side.backups.push(structuredClone(side.disk)),
  goBackInTime({ restart }, side, chance) {
    if (!side.backups.length) return;
    side.disk = structuredClone(chance.pick(side.backups));
    restart(side);
  },
};

/** Checks that both devices soon use the same session and stop sending handshakes, if their messages do not cross. */
function expectToSettle({ sides, inTransit, deliver, take, send, wait, failures }: World) {
  let calm = 0;
  for (let round = 0; calm < 3; round++) {
    // A stuck session is replaced only after ten unanswered messages, and each device writes one
    // text per round, so settling can take more than ten rounds.
    expect(round, failures.join('\n')).toBeLessThan(20);
    // Lets the hourly limit pass, so a failure in this round can be answered with a reset.
    wait(HOUR_MS);
    const before = failures.length;
    const sent = [sides[round % 2]!, sides[(round + 1) % 2]!].map((side) => {
      const { envelope } = send(side);
      // Empties the mail before the other device writes, so the two texts never cross. Resets sent
      // during delivery are handled here too.
      while (inTransit.length) deliver(take());
      return JSON.parse(envelope);
    });
    const together = sent.every(({ s, type }) => s === sent[0].s && type === 'MESSAGE');
    // Only calm rounds in a row count. If round 0 still sends a handshake and rounds 1 to 3 are
    // calm, the loop ends after round 3.
    calm = together && failures.length === before ? calm + 1 : 0;
  }
}

test('every message is shown once, even if messages are lost, repeated, reordered or cross', {
  timeout: 3_600_000,
}, () => {
  runSchedules(6, (chance) => {
    const world = createWorld(chance);
    for (let steps = chance.below(80); steps > 0; steps--) {
      // With 30 steps, the rare ones fall at 24 and 12, and the rest are usual.
      const step = chance.pick(Object.values(steps % 12 ? usual : rare));
      step(world, chance.pick(world.sides), chance);
    }
    while (world.inTransit.length) world.deliver(world.take());
    expect(world.failures).toEqual([]);
    expectToSettle(world);
  });
});

test('two devices can talk again after one lost its sessions or was restored from an older state', {
  timeout: 3_600_000,
}, () => {
  runSchedules(6, (chance) => {
    const world = createWorld(chance);
    for (let steps = chance.below(100); steps > 0; steps--) {
      // Every seventh step is harmful in two of three cases and otherwise rare.
      const step = chance.pick(Object.values(steps % 7 ? usual : chance.below(3) ? harmful : rare));
      step(world, chance.pick(world.sides), chance);
    }
    // Failures are not compared with an empty list here, since lost keys can make texts unreadable
    // for good.
    expectToSettle(world);
  });
});
