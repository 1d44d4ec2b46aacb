import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { type Gateway, startGateway } from '../../server/gateway';
import { sha256Hex, toBase64, utf8 } from '../foundation/bytes';
import type { CipherEnvelope } from '../foundation/records';
import { translate } from '../foundation/translate';
import { GATEWAY_RPC_CHANNEL, type GatewayProxyMessage } from './GatewayProxyCoordinator';
import { createManualClock } from './testing/manualClock';
import { createPerson } from './testing/person';
import { keepQuiet } from './testing/quiet';
import { createOutbox, openTabs, until } from './testing/tabs';

keepQuiet();

let gateway: Gateway;
let url: string;
const tabs = openTabs();
const channels: BroadcastChannel[] = [];

beforeAll(async () => {
  gateway = await startGateway({ recordFrames: true });
  url = `ws://127.0.0.1:${gateway.port}/ws`;
});
afterAll(() => gateway.stop());
afterEach(() => {
  tabs.closeAll();
  for (const channel of channels.splice(0)) channel.close();
});

/** Sets up a person with a leading tab, who writes to another person. */
async function setUp() {
  const [alice, bob] = [createPerson(), createPerson()];
  const received: string[] = [];
  const reader = tabs.open(bob, url);
  reader.onIncomingMessage(({ envelope }) => void received.push(String((envelope as CipherEnvelope).text)));
  reader.connect();
  const leader = tabs.open(alice, url, { role: 'leader' });
  leader.connect();
  await leader.waitForAuth();
  const follower = () => {
    const tab = tabs.open(alice, url, { role: 'follower' });
    tab.connect();
    return tab;
  };
  return { alice, leader, follower, received, write: (text: string) => alice.write(bob.did, text) };
}

const numbers = (count: number) => Array.from({ length: count }, (_, i) => String(i));
const sorted = (texts: string[]) => [...texts].sort((a, b) => Number(a) - Number(b));

describe('a tab that sends through the leading tab', () => {
  test.each(['send', 'deliver'])(
    'if the leading tab is killed and another tab takes the lead, no message of that other tab is lost (its way of sending: %s)',
    async (way) => {
      const { leader, follower, received, write } = await setUp();
      const tab = follower();
      const outbox = createOutbox(tab);
      const send = (text: string) => (way === 'send' ? tab.sendEnvelope(write(text)) : outbox.send(write(text)));
      for (const text of numbers(30)) {
        send(text);
        if (text === '14') leader.die();
        if (text === '20') tab.promoteToLeader();
        await new Promise((resolve) => setImmediate(resolve));
      }
      await until(() => received.length >= 30 && !outbox.size(), 'all messages');
      expect(sorted(received)).toEqual(numbers(30));
    },
  );

  test('if the leading tab is killed, the next leading tab gets the requests of other tabs that were not answered', async () => {
    const { leader, follower, received, write } = await setUp();
    const [second, third] = [follower(), follower()];
    expect(await second.sendEnvelopeAndWait(write('0'))).toEqual(expect.any(Number));
    leader.die();
    second.sendEnvelope(write('1'));
    const blob = toBase64(utf8(`picture ${Math.random()}`));
    const upload = second.putBlob(blob);
    third.promoteToLeader();
    await until(() => received.length >= 2, 'both messages');
    expect(received).toEqual(['0', '1']);
    expect(await upload).toBe(sha256Hex(utf8(atob(blob))));
  });

  test('a tab without its own connection can exchange data with another device, and hears nothing after it has stopped listening', async () => {
    const { follower } = await setUp();
    const [id, heard, heardElsewhere] = ['c3'.repeat(32), [] as string[], [] as string[]];
    const phone = tabs.open(createPerson(), url);
    phone.connect();
    await phone.waitForAuth();
    const other = phone.joinMeeting(id, (data) => void heardElsewhere.push(data));
    const tab = follower().joinMeeting(id, (data) => void heard.push(data));
    const say = (data: string) => {
      tab.send(data);
      other.send(`answer to ${data}`);
    };
    // Send the data repeatedly, because it is lost while the other device is not listening yet.
    await until(() => {
      say('hello');
      return heard.length > 0 && heardElsewhere.length > 0;
    }, 'both to hear each other');
    expect([heard[0], heardElsewhere[0]]).toEqual(['answer to hello', 'hello']);
    tab.leave();
    const count = heard.length;
    other.send('too late');
    await until(() => gateway.frames.some(({ data }) => data.data === 'too late'), 'the last word');
    expect(heard.length).toBe(count);
  });

  test('if two tabs upload a picture at the same moment, each gets the answer to its own request', async () => {
    const { alice } = await setUp();
    const pictures = ['one', 'two'].map((text) => toBase64(utf8(text)));
    const uploads = pictures.map((picture) => {
      const tab = tabs.open(alice, url, { role: 'follower', now: () => 0 });
      tab.connect();
      return tab.putBlob(picture);
    });
    expect(await Promise.all(uploads)).toEqual([sha256Hex('one'), sha256Hex('two')]);
  });

  test('an upload through the leading tab may take as long as a slow connection needs', async () => {
    const { alice } = await setUp();
    const clock = createManualClock();
    const tab = tabs.open(alice, url, { ...clock, role: 'follower' });
    tab.connect();
    const picture = toBase64(utf8(`slow ${Math.random()}`));
    gateway.switches.blobAnswers.push({ delayMs: 300 });
    const upload = tab.putBlob(picture);
    await until(() => gateway.frames.some(({ data }) => data.data_b64 === picture), 'the upload');
    await clock.advance(600_000);
    expect(await upload).toBe(sha256Hex(utf8(atob(picture))));
  });

  test('a tab learns that the leading tab is offline, or that the gateway refused a file', async () => {
    const { leader, follower, write } = await setUp();
    const tab = follower();
    gateway.switches.blobAnswers.push({ instead: { event: 'BLOB_REJECTED', reason: 'no room left' } });
    await expect(tab.putBlob(toBase64(utf8('x')))).rejects.toThrow('no room left');
    expect(await tab.sendEnvelopeAndWait(write('x'.repeat(2_000_000)))).toBe(false);
    expect(tab.isReady()).toBe(true);
    leader.disconnect();
    expect(await tab.sendEnvelopeAndWait(write('later'))).toBe(false);
    expect(tab.isReady()).toBe(false);
    leader.connect();
    await until(() => tab.isReady(), 'the login of the leader');
  });

  test('if no tab leads for a minute, sending an envelope that the app has on disk fails, and all other envelopes and uploads wait for the next leading tab', async () => {
    const [alice, bob] = [createPerson(), createPerson()];
    const clock = createManualClock();
    const tab = tabs.open(alice, url, { ...clock, role: 'follower' });
    const ready = vi.fn();
    tab.onAuthOk(ready);
    tab.connect();
    expect([tab.isReady(), tab.sendEnvelope(alice.write(bob.did, 'hello'))]).toEqual([true, true]);
    const delivered = tab.sendEnvelopeAndWait(alice.write(bob.did, 'recorded'));
    const upload = tab.putBlob('eA==');
    await clock.advance(59_999);
    expect(console.warn).not.toHaveBeenCalled();
    await clock.advance(1);
    expect(console.warn).toHaveBeenCalledWith('[GatewayClient] proxy sendEnvelope failed', expect.any(Error));
    expect(await delivered).toBe(false);
    expect(ready).toHaveBeenCalledTimes(1);

    const leader = tabs.open(alice, url, { role: 'leader' });
    leader.connect();
    await until(() => gateway.frames.some(({ did, action }) => did === alice.did && action === 'Relay'), 'the mail');
    const relayed = gateway.frames.filter(({ did, action }) => did === alice.did && action === 'Relay');
    expect(relayed.map(({ data }) => (data.envelope as CipherEnvelope).text)).toEqual(['hello']);
    expect(await upload).toBe(sha256Hex('x'));
  });
});

test('when another tab takes the lead, the former leading tab passes on its unsent messages, and its running uploads fail', async () => {
  const { leader, follower, received, write } = await setUp();
  const next = follower();
  gateway.switches.blobAnswers.push({ delayMs: 50 });
  const upload = expect(leader.putBlob('eA==')).rejects.toThrow(translate('gatewayErr.uploadTimeout'));
  leader.disconnect();
  expect(leader.sendEnvelope(write('0'))).toBe(false);
  leader.confirmSaved(['delivery']);
  leader.demoteToFollower();
  await upload;
  expect([leader.getPendingCount(), leader.isReady()]).toEqual([0, true]);
  next.promoteToLeader();
  await until(() => received.length > 0, 'the message');
  await until(() => gateway.frames.some(({ data }) => String(data.saved) === 'delivery'), 'the saved delivery');
});

test('requests from tabs with another app version are answered, and malformed ones are ignored', async () => {
  const { write, received } = await setUp();
  const old = new BroadcastChannel(GATEWAY_RPC_CHANNEL);
  channels.push(old);
  const answers: Record<string, unknown>[] = [];
  old.onmessage = ({ data }: { data: GatewayProxyMessage }) => void (data.type === 'gw_result' && answers.push(data));
  const ask = async (request: Record<string, unknown>, count = 1) => {
    answers.length = 0;
    old.postMessage({ type: 'gw_out', id: 'gwp-1-1', ...request });
    await until(() => answers.length >= count, 'the answer');
    return answers.map(({ type, id, ...answer }) => answer);
  };
  expect(await ask({ kind: 'relay', envelope: write('0') }, 2)).toEqual([
    { ok: true, sent: false },
    { ok: true, sent: true, takenAt: expect.any(Number) },
  ]);
  expect(await ask({ kind: 'put_blob', dataB64: 'eA==' })).toEqual([{ ok: true, cid: sha256Hex('x') }]);
  expect(await ask({ kind: 'group_sync', groupId: 'did:quor:group:0123456789abcdef', afterSeq: 4 })).toEqual([
    { ok: true },
  ]);
  expect(await ask({ kind: 'teleport' })).toEqual([{ ok: false, error: 'unknown_kind' }]);
  expect(await ask({ kind: 'fanout', envelope: write('x') })).toEqual([
    { ok: true, sent: false },
    { ok: false, error: expect.any(String) },
  ]);
  for (const nonsense of [null, 7, 'gw_out', { type: 'gw_result', id: 'gwp-9-9', ok: true }]) old.postMessage(nonsense);
  await until(() => received.length > 0, 'the message');
});
