import { describe, expect, test } from 'vitest';
import { type GatewayEventContext, handleGatewayFrame } from './GatewayEventParser';
import { keepQuiet } from './testing/quiet';

keepQuiet();

/** Records which callbacks a frame triggers, and with which arguments. */
function recorder(authSigner: GatewayEventContext['authSigner'] = null) {
  const calls: unknown[][] = [];
  const record = (target: object) =>
    new Proxy(target, {
      get: (known, name) =>
        name in known ? Reflect.get(known, name) : (...args: unknown[]) => void calls.push([name, ...args]),
    });
  const context = record({ authSigner, callbacks: record({}) }) as GatewayEventContext;
  return { calls, context };
}

const did = 'did:quor:0123456789abcdef0123456789abcdef';
const envelope = { type: 'MESSAGE', sender_did: did, id: 'x' };
const commit = { group_id: 'did:quor:group:0123456789abcdef', seq: 3, term: 1, sender_did: did, payload_hex: '7b7d' };

const frames: [frame: Record<string, unknown> & { event: string }, call: unknown[] | null][] = [
  [{ event: 'AUTH_OK', did, daemon_token: 'token' }, ['onAuthOk', 'token']],
  [{ event: 'AUTH_OK', daemon_token: 7 }, ['onAuthOk', '']],
  [{ event: 'AUTH_FAIL', reason: 'no' }, null],
  [
    { event: 'HEARTBEAT_PONG', client_timestamp: 4, ts: 5, refused: ['a', 7], taken: [['b', 3], ['c'], 8] },
    ['onPong', { clientTimestamp: 4, gatewayTime: { ts: 5 }, refused: ['a'], taken: new Map([['b', 3]]) }],
  ],
  [
    { event: 'INCOMING_MESSAGE', data: { envelope, relayed_at: 3, delivery_id: 'd' } },
    ['onIncomingMessage', { envelope, relayed_at: 3, delivery_id: 'd' }],
  ],
  [{ event: 'INCOMING_MESSAGE', data: envelope }, ['onIncomingMessage', { envelope, relayed_at: 0 }]],
  [{ event: 'INCOMING_MESSAGE', data: 'x' }, null],
  [
    { event: 'ONLINE_PEERS', peers: ['did:quor:AB'], presence: [{ did: 'did:quor:CD', state: '1h' }, { did: 'x' }, 7] },
    ['onPeersUpdate', ['did:quor:AB'], [{ did: 'did:quor:cd', state: '1h' }]],
  ],
  [{ event: 'ONLINE_PEERS', peers: [did] }, ['onPeersUpdate', [did], [{ did, state: 'online' }]]],
  [{ event: 'ONLINE_PEERS' }, ['onPeersUpdate', [], []]],
  [{ event: 'PEER_ONLINE', did }, ['onPeerOnline', did]],
  [{ event: 'PEER_OFFLINE', did }, ['onPeerOffline', did]],
  [{ event: 'GROUP_COMMIT', data: commit }, ['onGroupCommit', commit]],
  [{ event: 'GROUP_COMMIT', data: { ...commit, seq: 'three' } }, null],
  [
    { event: 'GROUP_SYNC', group_id: commit.group_id, latest_seq: 9, commits: [commit, null] },
    ['onGroupSync', { group_id: commit.group_id, latest_seq: 9, commits: [commit] }],
  ],
  [
    { event: 'GROUP_SYNC', group_id: commit.group_id, latest_seq: 0 },
    ['onGroupSync', { group_id: commit.group_id, latest_seq: 0, commits: [] }],
  ],
  [
    { event: 'GROUP_REFUSED', group_id: commit.group_id, reason: 'no room' },
    ['onGroupRefused', { group_id: commit.group_id, reason: 'no room' }],
  ],
  [{ event: 'BUNDLE_STORED' }, ['onBundleStored', '']],
  [{ event: 'BUNDLE_REJECTED' }, ['onBundleRejected', 'rejected']],
  [{ event: 'BLOB_STORED', cid: 'c', sha256: 'ff' }, ['onBlobStored', 'c', 'ff']],
  [{ event: 'BLOB_STORED' }, ['onBlobRejected', '', undefined]],
  [{ event: 'BLOB_REJECTED', reason: 'big' }, ['onBlobRejected', 'big', undefined]],
  [{ event: 'RATE_LIMITED' }, ['onRateLimited', undefined]],
  [{ event: 'RECEIVING' }, ['onReceiving']],
  [{ event: 'MULTI_SESSION_CONFLICT', active_count: 3 }, ['onDevices', 3]],
  [{ event: 'MULTI_SESSION_CONFLICT', active_count: 0 }, ['onDevices', 2]],
  [
    { event: 'OFFLINE_QUEUED', recipient_did: did, wake_id: 'w' },
    ['onOfflineQueued', { recipientDid: did, wakeId: 'w' }],
  ],
  [{ event: 'OFFLINE_QUEUED', recipient_did: did }, null],
  [
    { event: 'MAILBOX_FULL', recipient_did: ` ${did} ` },
    ['onMailboxFull', { recipientDid: did, dropped: 0, stored: false }],
  ],
  [{ event: 'MAILBOX_FULL', recipient_did: ' ', dropped: 3 }, null],
  [{ event: 'NEWS_OF_TOMORROW' }, null],
  [{ event: 'constructor' }, null],
];

test.each(frames)('a frame of the gateway triggers the right callback: %j', async (frame, call) => {
  const { calls, context } = recorder();
  await handleGatewayFrame(JSON.stringify(frame), context);
  expect(calls).toEqual(call ? [call] : []);
});

describe("the gateway's login challenge", () => {
  const challenge = JSON.stringify({ event: 'AUTH_CHALLENGE', challenge: 'c', gateway_did: 'g', ts: 9 });
  const proof = { did, identity_key: 'k', signature: 's', ts: 9 };

  test('the client signs the login challenge of the gateway', async () => {
    const { calls, context } = recorder(async (...asked) => ({ ...proof, signature: asked.join() }));
    await handleGatewayFrame(challenge, context);
    expect(calls).toEqual([
      ['onGatewayTime', { ts: 9 }],
      ['onAuthChallenge', { ...proof, signature: 'c,g,9' }],
    ]);
  });

  test('the client does not answer a login challenge if its account is locked or missing', async () => {
    for (const signer of [null, () => Promise.reject(new Error('locked'))]) {
      const { calls, context } = recorder(signer);
      await handleGatewayFrame(challenge, context);
      expect(calls).toEqual([['onGatewayTime', { ts: 9 }]]);
    }
  });
});

test.each(['', 'no JSON', '[]', 'null', '7'])('a malformed frame is ignored: %j', async (text) => {
  const { calls, context } = recorder();
  await handleGatewayFrame(text, context);
  expect(calls).toEqual([]);
});
