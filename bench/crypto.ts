/** Measures how fast messages are encrypted and decrypted, without the rest of the app. */
import { type CryptoEngine, createCryptoEngine } from '../src/crypto/core/CryptoEngine';
import { randomBytes } from '../src/foundation/bytes';
import '../src/crypto/core/testing/ready';

type Report = (name: string, value: number, unit: string, target?: string) => void;
type Person = { engine: CryptoEngine; did: string };

const MEASURED_ENCRYPTED_MESSAGES = 2_000;
const ENCRYPTION_SESSIONS_OF_TEST_USER = 200;
const GROUP_ID = 'did:quor:group:00112233aabbccdd';

function person(): Person {
  const engine = createCryptoEngine({ random: randomBytes, now: Date.now });
  const { did } = JSON.parse(engine.generate_identity('bench'));
  engine.public_bundle();
  return { engine, did };
}

/** Milliseconds that one call of `run` takes. Uses the lower quartile of all calls, to ignore delays by other programs. */
function timeOf(runs: number, run: (round: number) => void, prepare?: () => void): number {
  // `prepare` runs before the clock starts, so its cost is left out of each round.
  const times = Array.from({ length: runs }, (_, round) => {
    prepare?.();
    const start = performance.now();
    run(round);
    return performance.now() - start;
  });
  // The comparator is needed because a plain sort compares numbers as text. `runs >> 2` is a
  // quarter of the runs, rounded down: 60 runs give index 15, and 20 runs give index 5.
  return times.sort((a, b) => a - b)[runs >> 2]!;
}

const text = 'A message of the usual length, as people write them on a phone.';

export default async function bench(report: Report): Promise<void> {
  const [ann, ben] = [person(), person()];
  // The recipient's bundle is passed only while the sender has no session with them; afterwards an
  // empty string takes its place.
  const send = (from: Person, to: Person) =>
    from.engine.encrypt(to.did, from.engine.has_session(to.did) ? '' : to.engine.public_bundle(), text);

  // One stranger for each of the 60 rounds, because only the first message between two people has
  // to set up a session. Ann's bundle is fetched once, outside the timed part.
  const strangers = Array.from({ length: 60 }, person);
  const bundle = ann.engine.public_bundle();
  const first: string[] = [];
  const write = timeOf(60, (n) => first.push(strangers[n]!.engine.encrypt(ann.did, bundle, text)));
  report('first message: write', write, 'ms', '< 10');
  report(
    'first message: read',
    timeOf(60, (n) => ann.engine.decrypt(first[n]!)),
    'ms',
    '< 10',
  );

  // One message in each direction sets up the session on both sides, so the next measurements
  // contain no setup.
  ben.engine.decrypt(send(ann, ben));
  ann.engine.decrypt(send(ben, ann));
  const sent: string[] = [];
  report(
    'standing session: write',
    timeOf(MEASURED_ENCRYPTED_MESSAGES, () => sent.push(send(ann, ben))),
    'ms',
    '< 0.2',
  );
  report(
    'standing session: read',
    timeOf(MEASURED_ENCRYPTED_MESSAGES, (n) => ben.engine.decrypt(sent[n]!)),
    'ms',
    '< 0.2',
  );
  // The direction changes with every round: Ben writes in round 0, Ann in round 1. Ann wrote last
  // in the measurement before, so even round 0 is a change of direction.
  const turn = timeOf(200, (n) => {
    const [from, to] = n % 2 ? [ann, ben] : [ben, ann];
    to.engine.decrypt(send(from, to));
  });
  report('with a ratchet step: write and read', turn, 'ms', '< 3');

  // Ben needs Ann's distribution before he can read what she writes to the group.
  ben.engine.group_accept_distribution(ann.engine.group_sender_distribution(GROUP_ID));
  const group: string[] = [];
  report(
    'group: write',
    timeOf(200, () => group.push(ann.engine.group_encrypt(GROUP_ID, text))),
    'ms',
  );
  report(
    'group: read',
    timeOf(200, (n) => ben.engine.group_decrypt(group[n]!)),
    'ms',
  );

  // Each peer sends 300 messages, and every tenth is not decrypted, so that the sessions keep many keys for missing messages.
  const busy = person();
  const peers = Array.from({ length: ENCRYPTION_SESSIONS_OF_TEST_USER }, person);
  for (const peer of peers) {
    for (let n = 0; n < 300; n++) {
      const envelope = send(peer, busy);
      // Skips n = 0, 10, … 290, which leaves 30 messages per peer and 6,000 in total undecrypted.
      if (n % 10) busy.engine.decrypt(envelope);
      busy.engine.ensure_prekeys();
    }
  }
  let size = 0;
  const whole = timeOf(
    20,
    () => {
      size = busy.engine.export_sessions().length;
    },
    () => {
      // Writes to every peer before each export, so that no round exports an unchanged state. This
      // happens outside the timed part.
      for (const { did } of peers) busy.engine.encrypt(did, '', text);
    },
  );
  report(`state of ${ENCRYPTION_SESSIONS_OF_TEST_USER} busy peers, exported`, whole, 'ms', '< 10');
  report('its size', size / 1_000, 'kB');
  // Called once untimed, so that the first measured round does not also have to take the changes
  // from all the work above.
  busy.engine.take_changes();
  const change = timeOf(ENCRYPTION_SESSIONS_OF_TEST_USER, (n) => {
    busy.engine.encrypt(peers[n]!.did, '', text);
    busy.engine.take_changes();
  });
  report('one more message, and what changed by it', change, 'ms');
}
