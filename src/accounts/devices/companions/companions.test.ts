/*
 * Runs pairing, record sync, group snapshots and nearby discovery without a network, a real clock
 * or a second browser. Pages talk through an in-memory port that delivers at once, so a whole
 * exchange is over when the call that started it returns, and no test has to wait. Time is one
 * variable that the tests move by hand to stand exactly on a limit and then one step past it.
 * Refusals are mostly checked by their reason, which shows that the intended check caught the
 * input and not another one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../../device/testing/stubPage';
import { randomHex } from '../../../foundation/bytes';
import { BEA, GROUP_DID, ME, T } from '../../../messaging/testing/fixtures';
import { createRevocationRegistry } from '../revocationRegistry';
import { CompanionDeviceManager } from './CompanionDeviceManager';
import { CompanionStateSyncEngine } from './CompanionStateSync';
import { ContactsSyncEngine } from './ContactsSyncEngine';
import { GroupRosterSync } from './GroupRosterSync';
import { LocalCompanionDiscovery } from './LocalCompanionDiscovery';
import { type PairingCallbacks, PairingChannel } from './PairingChannel';
import { type PairingMessage, type PairingPort, parseInviteUri, serializeInviteToUri } from './pairingMessages';

/**
 * Read through a function, so moving it also affects objects that were created earlier.
 */
let at = T;
const now = () => at;
// Tests move the clock forward, so each one has to start again from T.
beforeEach(() => {
  at = T;
  stubPage();
});
afterEach(() => vi.unstubAllGlobals());

/** A fake browser. Its pages receive each other's pairing messages. */
function createBrowser() {
  // One set for all pages of this browser. Ports hear each other only if their session ids are
  // equal.
  const ports = new Set<{ sessionId: string; hear(message: unknown): void }>();
  const openPort = (sessionId: string): PairingPort => {
    // Does nothing until onMessage replaces it, so a port that is opened only to send can stay
    // without a listener.
    const own = { sessionId, hear: (_message: unknown) => {} };
    ports.add(own);
    return {
      post(message) {
        // The clone gives each receiver its own object, and it throws on values that cannot be
        // cloned, such as functions. A receiver may close its port during the loop, for example
        // after a rejection, and iterating over a Set allows that.
        for (const port of ports) if (port !== own && port.sessionId === sessionId) port.hear(structuredClone(message));
      },
      onMessage(hear) {
        own.hear = hear;
      },
      close: () => void ports.delete(own),
    };
  };
  // Shared by all pages of the browser, so a device that one page removes counts as removed for
  // pages opened later too.
  const revocationRegistry = createRevocationRegistry({ now });
  return { openPort, openPage: () => new CompanionDeviceManager({ now, randomHex, openPort, revocationRegistry }) };
}

const names = (page: CompanionDeviceManager) => page.getPairedDevices().map(({ deviceName }) => deviceName);

/**
 * Sends the invite through its link, as a user would. The host has to listen before the guest
 * joins, because the guest introduces itself once, while joining. The digits are known on both
 * sides when this returns, but nobody has confirmed yet.
 */
function pair(host: CompanionDeviceManager, guest: CompanionDeviceManager, callbacks?: PairingCallbacks) {
  const { uri, channel } = host.generatePairingInvite({ deviceName: 'Phone' });
  channel.start();
  const invite = parseInviteUri(uri, now())!;
  const joined = guest.createP2pPairingChannel('responder', {
    deviceName: 'Laptop',
    sessionId: invite.sessionId,
    callbacks,
  });
  joined.joinWithInvite(invite);
  return { host: channel, guest: joined, invite };
}

test('two pages of one browser are paired as devices after both confirmed the same digits, and can be paired again after they removed each other', () => {
  const browser = createBrowser();
  const [host, guest] = [browser.openPage(), browser.openPage()];
  // Run once with each side confirming first, because the two orders take different paths through
  // the channel: only the initiator sends a ticket. The second round also covers pairing again
  // after a removal.
  for (const hostIsFirst of [true, false]) {
    const pages = [host, guest];
    // Empties both lists, in the first round of the demo device and in the second of the device
    // just paired.
    for (const page of pages) for (const { deviceId } of page.getPairedDevices()) page.revokeDevice(deviceId);
    // A new page would normally list the demo device. It is gone here because the pages share one
    // registry.
    expect(names(browser.openPage())).toEqual([]);
    const channels = pair(host, guest);
    expect(channels.host.getSasCode()).toMatch(/^\d{6}$/);
    expect(channels.guest.getSasCode()).toBe(channels.host.getSasCode());
    const order = hostIsFirst ? [channels.host, channels.guest] : [channels.guest, channels.host];
    order[0]!.confirmSas(true);
    // One "yes" is not enough for either page to list the other.
    expect(pages.map(names)).toEqual([[], []]);
    order[1]!.confirmSas(true);
    // The pairing is over by now, so the extra "yes" changes nothing and adds no second entry.
    order[1]!.confirmSas(true);
    expect(pages.map(names)).toEqual([['Laptop'], ['Phone']]);
  }
});

test('while two pages are being paired as devices, messages from a third page are ignored', () => {
  const browser = createBrowser();
  const [host, guest] = [browser.openPage(), browser.openPage()];
  const errors: string[] = [];
  const channels = pair(host, guest, { onError: ({ message }) => errors.push(message) });
  const code = channels.host.getSasCode()!;
  // The third page knows the session id, so its messages do reach both channels. They have to be
  // turned down for who sent them.
  const stranger = browser.openPort(channels.invite.sessionId);
  // By default a message carries the right digits but an unknown id and key. Fields in `more` come
  // last and replace these.
  const say = (type: PairingMessage['type'], more: Partial<PairingMessage> = {}) =>
    stranger.post({
      ...{ type, sessionId: channels.invite.sessionId, senderDeviceId: 'stranger', senderDeviceName: 'X' },
      ...{ ephemeralPubKey: '0'.repeat(32), sasCode: code, timestamp: now(), ...more },
    });
  // The host now waits for its peer's confirmation, the one state in which a single accepted
  // message would complete the pairing.
  channels.host.confirmSas(true);
  say('PAIR_HELLO');
  say('PAIR_SAS_CONFIRMED');
  say('PAIR_AUTH_TICKET');
  // The pairing cannot be confirmed by a third page that only knows the device's id, nor with wrong digits.
  const { deviceId, pubKey } = channels.host.getRemoteDeviceInfo()!;
  // Here the id is right but the key is not. The next message has both right and fails only on its
  // digits.
  say('PAIR_SAS_CONFIRMED', { senderDeviceId: deviceId });
  say('PAIR_SAS_CONFIRMED', { senderDeviceId: deviceId, ephemeralPubKey: pubKey, sasCode: '000000' });
  expect([channels.host.getSasCode(), channels.host.getStatus()]).toEqual([code, 'sas_confirmed_local']);
  // The one entry is the demo device that each new page starts with.
  expect(names(host)).toHaveLength(1);

  // A "no" is still possible after a "yes". It ends the pairing on the guest's side as well and
  // reaches its onError.
  channels.host.confirmSas(false);
  expect([channels.guest.getStatus(), errors]).toEqual(['rejected', ['Peer rejected SAS confirmation code']]);

  // Another page tries to use the pairing invite a moment after it has expired. It must not be able to join.
  const { channel, invite } = host.generatePairingInvite();
  channel.start();
  // The limit itself would still be accepted. One step later the host's channel ignores the
  // guest's introduction, so it has no peer and no digits.
  at = invite.expiresAt + 1;
  guest.createP2pPairingChannel('responder', { sessionId: invite.sessionId }).joinWithInvite(invite);
  expect(channel.getSasCode()).toBeNull();
});

test('a pairing invite can be read from its link, and a link without a key is refused', () => {
  const { invite, uri } = createBrowser().openPage().generatePairingInvite({ deviceName: 'My phone' });
  // Fixes the names and the order of the link's parameters.
  expect([...new URLSearchParams(uri.split('?')[1]).keys()]).toEqual(['v', 'sid', 'did', 'name', 'pk', 'ts', 'exp']);
  expect(uri).toContain('name=My+phone');
  // Parsing at time 0 shows that both times come from the link and not from the clock.
  expect(parseInviteUri(serializeInviteToUri(invite), 0)).toEqual(invite);
  // Without a name and times, the defaults apply: the time of parsing as creation, and an expiry
  // 300,000 later.
  expect(parseInviteUri('halvex://pair?sid=s&did=d&pk=p', T)).toMatchObject({
    ...{ initiatorDeviceName: 'Halvex Device', createdAt: T, expiresAt: T + 300_000 },
  });
  // The third link has a session and a device but no key, and is refused for that alone.
  for (const text of ['', 'hello', 'halvex://pair?sid=s&did=d', 'halvex://pair'])
    expect(parseInviteUri(text, T)).toBeNull();
  // Each page puts its own key first, so the digits must not depend on the order.
  expect(PairingChannel.computeSasCode('a', 'b')).toBe(PairingChannel.computeSasCode('b', 'a'));
});

test('a simulated pairing can be confirmed until it expires, and its device is marked as a demo', () => {
  const page = createBrowser().openPage();
  expect(page.getPairedDevices()).toMatchObject([{ deviceName: 'Halvex Primary Desktop (macOS)', isDemo: true }]);
  const { sessionId, expiresAt } = page.initiatePairingSession('dev_local_primary', 'dev_remote_pending');
  // Answering "no" authorizes nothing but leaves the session open, as the "yes" below still
  // succeeds.
  expect(page.confirmSasAndAuthorize(sessionId, false)).toBe(false);
  // The limit is inclusive. At expiresAt the session can be confirmed, and one step later it
  // cannot.
  at = expiresAt;
  expect(page.confirmSasAndAuthorize(sessionId, true)).toBe(true);
  // The name takes the first six characters of the remote id: "dev_remote_pending" gives "dev_re".
  // Index 1 is used because the demo device comes first.
  expect(page.getPairedDevices()[1]).toMatchObject({ deviceName: 'Halvex Companion (dev_re)', isDemo: true });
  at++;
  expect(page.confirmSasAndAuthorize(sessionId, true)).toBe(false);
});

test('sync records from another device are refused if they are outdated, forged or from a removed device', () => {
  const revocationRegistry = createRevocationRegistry({ now });
  const deps = { now, randomHex, revocationRegistry };
  const origin = { accountDid: ME, publicKey: 'key', secret: 'shared' };
  const [phone, laptop] = [new CompanionStateSyncEngine(deps, 'phone'), new CompanionStateSyncEngine(deps, 'laptop')];
  // The phone's clock numbers this record 1 and the next one 2. The second is thus newer although
  // its watermark is lower, which separates the two reasons for dropping a record.
  const first = phone.createReadReceiptSync(origin, BEA, 10, T);
  const lower = phone.createReadReceiptSync(origin, BEA, 5, T);
  // The first record is applied and its repetition is stale. The newer one would move the
  // watermark from 10 back to 5, and the last was changed after signing, so its signature no
  // longer fits.
  const answers = [first, first, lower, { ...lower, payload: { readWatermark: 99 } }].map((record) => {
    const answer = laptop.applyIncomingSync(record, 'shared');
    return answer.applied || answer.reason;
  });
  expect(answers).toEqual([
    true,
    'STALE_LAMPORT_CLOCK_DROPPED',
    'LOWER_WATERMARK_DROPPED',
    'SIGNATURE_VERIFICATION_FAILED',
  ]);
  // Only the applied record counts as synced. The laptop has created no record itself, so its
  // clock value of 2 comes from what it received.
  expect([laptop.getWatermark(BEA), laptop.getSyncStats()]).toEqual([
    10,
    { totalSynced: 1, lastSyncAt: T, lamportClock: 2 },
  ]);

  const [theirs, own] = [new ContactsSyncEngine(deps, 'phone'), new ContactsSyncEngine(deps, 'laptop')];
  // One step older than the change below, so the change is the newer one.
  const local = [{ did: BEA, name: 'Bea', pinned: true, updatedAt: T - 1 }];
  own.seedFromLocalContacts(local);
  // Tags are trimmed, then empty and repeated ones are dropped, which leaves just "a". The update
  // does not mention pinned, so the local value has to survive.
  const change = theirs.createContactUpdateSync(origin, { did: BEA, name: 'Beatrix', tags: [' a ', 'a', ''] });
  const { updatedContacts } = own.applyInboundSync(change, local, 'shared');
  expect(updatedContacts).toMatchObject([{ name: 'Beatrix', pinned: true, tags: ['a'] }]);
  // Applying the same change twice is harmless: the second time it is ignored and not counted as
  // an update.
  expect(own.applyInboundSync(change, local, 'shared').result).toMatchObject({ updatedCount: 0, ignoredCount: 1 });
  // The same change with the same valid signature is now refused, because its device has been
  // removed.
  revocationRegistry.createTombstone(ME, 'phone', '');
  expect(own.applyInboundSync(change, local, 'shared').result).toMatchObject({ reason: 'revoked_device' });
  // Signed with "shared" but checked with "other", so the signature does not match.
  expect(phone.applyIncomingSync(laptop.createDraftSync(origin, BEA, 'x'), 'other')).toMatchObject({ applied: false });
});

test('a device adds missing groups and members from the snapshot of another device, but refuses a snapshot whose signature is wrong or that has expired', () => {
  const record = {
    id: GROUP_DID,
    name: 'Trip',
    members: [ME],
    createdBy: ME,
    createdAt: T,
    protocolVersion: 1,
    epoch: 2,
  };
  const kept = { ...record, bannedDids: [], muteAll: false };
  const written: string[] = [];
  const groups = { load: () => [kept], upsert: ({ id }: { id: string }) => void written.push(id) };
  const sync = new GroupRosterSync({ now, randomHex, groups });
  const target = { deviceId: 'laptop', publicKey: 'key', isAuthorized: true };
  // The first group is known here but has one more member and a lower epoch. The second, with its
  // longer id, is new.
  const theirs = [
    { ...kept, members: [ME, BEA], epoch: 1 },
    { ...kept, id: `${GROUP_DID}2` },
  ];
  const snapshot = sync.exportGroupRosterSnapshot('phone', target, theirs);
  // The snapshot was made for the target's key, so checking it with another one fails. Both
  // refusals must happen before anything is written.
  expect(() => sync.importGroupRosterSnapshot(snapshot, 'other')).toThrow('Invalid snapshot signature');
  expect(() => sync.importGroupRosterSnapshot(snapshot, 'key', snapshot.expiresAt + 1)).toThrow('expired');
  expect(written).toEqual([]);
  // Accepted at exactly expiresAt. Members are merged to ME and BEA, while the epoch stays at the
  // higher local 2 instead of falling back to 1.
  expect(sync.importGroupRosterSnapshot(snapshot, 'key', snapshot.expiresAt)).toMatchObject({
    ...{ importedCount: 1, updatedCount: 1, skippedCount: 0 },
    groups: [{ members: [ME, BEA], epoch: 2 }, { name: 'Trip' }],
  });
  // A snapshot is made only for an authorized device, whatever key it has.
  expect(() => sync.exportGroupRosterSnapshot('phone', { ...target, isAuthorized: false })).toThrow('not authorized');
  const ticket = sync.issueMlsMembershipTicket(GROUP_DID, ME, target);
  expect([sync.verifyMlsMembershipTicket(ticket, 'key'), sync.verifyMlsMembershipTicket(ticket, 'x')]).toEqual([
    true,
    false,
  ]);
});

test('a nearby device is found only if it is trusted, has the same account and sent a beacon a moment ago', () => {
  const revocationRegistry = createRevocationRegistry({ now });
  const device = (deviceId: string, sharedSecretKey = 'shared', accountDid = ME) =>
    new LocalCompanionDiscovery({ now, randomHex, revocationRegistry }, { accountDid, deviceId, sharedSecretKey });
  // The leading space and the capitals check that account ids are compared in a normalised form.
  const own = device('own', 'shared', ` ${ME.toUpperCase()}`);
  const beacon = device('phone').broadcastBeacon();
  const judged = (from = beacon) => {
    const answer = own.ingestBeacon(from);
    return answer.accepted || answer.reason;
  };
  // The second beacon comes from a device that is not trusted yet either. Its reason shows that
  // the account is checked before trust.
  expect([judged(own.broadcastBeacon()), judged(device('phone', 'shared', BEA).broadcastBeacon()), judged()]).toEqual([
    ...['self_reflection', 'account_mismatch', 'untrusted_device'],
  ]);
  own.setTrustedDevices(['phone']);
  // An age of exactly 30,000 is still accepted, and one step more is stale.
  at = T + 30_000;
  expect([judged(), judged(device('phone', 'other').broadcastBeacon())]).toEqual([true, 'invalid_signature']);
  at++;
  expect(judged()).toBe('stale_timestamp');
  const heard: string[] = [];
  own.onDirectData((from, payload) => heard.push(`${from}: ${payload}`));
  own.ingestSignal(device('phone').sendDirectData('own', 'hello'));
  // Addressed to another device, so this one must not pass it on to its listener.
  own.ingestSignal(device('phone').sendDirectData('another', 'hello'));
  expect(heard).toEqual(['phone: hello']);
  // The beacon was accepted at T + 30,000. The peer is still listed 12,000 later and is gone one
  // step after that.
  at = T + 42_000;
  own.pruneStalePeers();
  expect(own.getDiscoveredPeers()).toHaveLength(1);
  at++;
  own.pruneStalePeers();
  expect(own.getDiscoveredPeers()).toEqual([]);
});
