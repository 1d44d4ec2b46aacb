/** Two people compare six digits to notice if somebody intercepts their call. In these tests, Eve does. */
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { deviceSettings } from '../device/deviceSettings';
import { addTexts } from '../foundation/texts/catalogs';
import { createEavesdropper, disguises } from '../gateway/testing/eavesdropper';
import { callPartners, type Partner } from './testing/callPartners';
import { iceNamesOf, watchConnections } from './testing/watchConnections';
import { callTexts } from './texts';

beforeAll(() => {
  addTexts({ call: callTexts });
  deviceSettings.locale.set('en');
});

function start() {
  const people = callPartners(['ada', 'ben']);
  // Hangs up for both people even when the test fails. A test that calls `start` several times
  // keeps all its pairs until it ends.
  onTestFinished(async () => {
    await Promise.all([people.ada, people.ben].map(({ calls }) => calls.leave()));
  });
  return people;
}

const ui = ({ store }: Partner) => store.get().callUi;
/**
 * Undefined while no call is shown or no code has been worked out yet, so the tests poll it.
 */
const digitsOf = (partner: Partner) => ui(partner)?.securityMetrics?.shortVerificationCode;

/**
 * Returns before the two are connected. It waits for the ringing because `acceptIncoming` does
 * nothing in any other phase.
 */
async function call(caller: Partner, callee: Partner) {
  void caller.calls.startOutgoing(callee.did, 'audio');
  await expect.poll(() => ui(callee)?.phase).toBe('incoming');
  void callee.calls.acceptIncoming();
}

/** Eve replaces the offers and answers of both people by her own, so that each of them connects to her. */
function standBetween({ world }: ReturnType<typeof start>, { offer, answer }: Record<'offer' | 'answer', Disguise>) {
  // Eve needs two connections: `toCallee` offers one to the callee, and `toCaller` answers the
  // caller's offer. That offer is kept in `called` until the callee has answered. ICE candidates
  // are dropped, as they belong to the descriptions she replaced, while other signals such as a
  // hangup pass unchanged.
  const [toCaller, toCallee] = [createEavesdropper(), createEavesdropper()];
  const { carry } = world;
  let called = '';
  world.carry = async (signal, ...way) => {
    const { action, sdp = '' } = signal;
    if (action === 'invite') {
      called = sdp;
      carry({ ...signal, sdp: offer(await toCallee.offer(), sdp) }, ...way);
    } else if (action === 'answer') {
      await toCallee.takeAnswer(sdp);
      carry({ ...signal, sdp: answer(await toCaller.answer(called), sdp) }, ...way);
    } else if (action !== 'ice') carry(signal, ...way);
  };
  return { toCaller, toCallee };
}
type Disguise = (own: string, foreign: string) => string;
const openly: Disguise = (own) => own;

test('if somebody intercepts a call, the two people see different verification codes', async () => {
  const people = start();
  const { ada, ben } = people;
  const { toCaller, toCallee } = standBetween(people, { offer: openly, answer: openly });
  await call(ada, ben);
  // Both codes must exist first, otherwise a missing code would count as a different one.
  await expect.poll(() => [ada, ben].map(digitsOf)).toEqual([expect.any(String), expect.any(String)]);
  // Shows that Eve really stands between the two, so that the different codes are due to her.
  expect([toCaller.isConnected(), toCallee.isConnected()]).toEqual([true, true]);
  expect(digitsOf(ada)).not.toBe(digitsOf(ben));
});

test.each(Object.keys(disguises))(
  'an attacker who copies the other person’s certificate into the connection offer (%s) cannot connect',
  async (name) => {
    const disguise = disguises[name]!;
    for (const where of ['offer', 'answer'] as const) {
      const people = start();
      const { ada, ben } = people;
      // The computed key comes last and replaces one of the two defaults: with `where` as
      // 'answer', the offer stays open and only the answer is disguised.
      const { toCaller } = standBetween(people, { offer: openly, answer: openly, [where]: disguise });
      await call(ada, ben);
      await expect.poll(() => [ada, ben].map(ui)).toEqual([null, null]);
      expect(toCaller.isConnected()).toBe(false);
    }
  },
);

test('a running call cannot be redirected to an attacker after the two people have compared their codes', async () => {
  const connections = watchConnections();
  const { world, ada, ben } = start();
  await call(ada, ben);
  // Waits for Ada's digits first, because two missing codes would also be equal.
  await expect.poll(() => digitsOf(ada)).toMatch(/\d/);
  await expect.poll(() => digitsOf(ben)).toBe(digitsOf(ada));
  // Ada's connection comes first, because Ben creates his only after her invitation has reached
  // him.
  const [adas, bens] = connections as [RTCPeerConnection, RTCPeerConnection];

  const { carry } = world;
  const [toAda, toBen] = [createEavesdropper(), createEavesdropper()];
  const { callId } = ui(ada)!;
  // Carries the ID of the running call, since signals with another ID are ignored.
  const forged = { kind: 'call', action: 'renegotiate', callId, renegotiateType: 'offer' } as const;
  carry({ ...forged, sdp: await toBen.offer() }, ada.did, ben.did);
  let offered = '';
  world.carry = async (signal, ...way) => {
    if (signal.renegotiateType === 'offer') offered = signal.sdp!;
    // Eve answers Ada's offer for a new connection before Ben does.
    if (signal.renegotiateType === 'answer') carry({ ...signal, sdp: await toAda.answer(offered) }, ...way);
    // Ben's own answer follows Eve's, so Ada gets two answers to one offer and has to end up
    // connected to Ben.
    carry(signal, ...way);
  };
  const before = iceNamesOf([adas, bens]).flat();
  ada.calls.triggerNetworkHandover();
  await expect
    .poll(() => {
      // Each pair holds a side's own ICE name and the one it has for the other side. If [a1, b1]
      // and [b1, a1] become [a2, b2] and [b2, a2], the connection was renewed and both still point
      // at each other.
      const [[adasName, bensToAda], [bensName, adasToBen]] = iceNamesOf([adas, bens]) as [string[], string[]];
      return !before.includes(adasName) && adasName === adasToBen && bensName === bensToAda;
    })
    .toBe(true);
  expect([ada, ben].map((one) => ui(one)?.phase)).toEqual(['connected', 'connected']);
});
