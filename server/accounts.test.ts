import { expect, test } from 'vitest';
import { asIfKilled, runGateway, temporaryFolder } from './testing/runGateway';
import { connectTestClient, createTestIdentity, type TestClient } from './testing/testClient';

const answerOf = async (response: Response) => ({ status: response.status, ...(await response.json()) });

test('a handle belongs to the account that registered it first', async () => {
  const dataDir = temporaryFolder();
  const gateway = await runGateway({ dataDir });
  const get = async (path: string) => answerOf(await fetch(gateway.origin + path));
  const ann = await connectTestClient(gateway.origin);
  const bob = await connectTestClient(gateway.origin);
  const register = async (by: TestClient, quor_id: string, did = by.did, nickname = 'Fern') =>
    (await by.post('/quorid/register', { quor_id, did, nickname, avatar: '🌿' })).status;

  expect(await register(ann, ' @Fern_1 ')).toBe(200);
  const left = asIfKilled(dataDir);
  expect(await register(bob, 'fern_1')).toBe(409);
  expect(await register(bob, 'moss', ann.did)).toBe(401);
  expect(await register(ann, 'no')).toBe(400);
  expect(await register(ann, 'fern_1', ann.did, 'Fern\u202e\n of the wood and of the hill')).toBe(200);

  const entry = { status: 200, found: true, did: ann.did, quor_id: 'fern_1', avatar: '🌿' };
  expect(await get('/quorid/fern_1')).toEqual({ ...entry, nickname: 'Fern of the wood and of' });
  const digits = ann.did.slice(9);
  const found = [
    `by-did/${encodeURIComponent(ann.did)}`,
    'search/%40FERN_1',
    `search/${digits}`,
    `search/${digits.slice(0, 8)}`,
  ];
  for (const path of found) expect(await get(`/quorid/${path}`), path).toMatchObject(entry);
  for (const path of ['nobody', `by-did/${bob.did}`, 'search/fern', `search/${digits.slice(0, 7)}`, 'search/%00'])
    expect((await get(`/quorid/${path}`)).status, path).toBe(404);

  const restarted = await runGateway({ dataDir: left });
  expect((await fetch(`${restarted.origin}/quorid/fern_1`)).status).toBe(200);
});

test('an account keeps only its last five handles, but its account copy still opens under an older one for thirty days', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const copy = { quor_id: 'fern_0', did: ann.did, nickname: 'Fern', auth_token: 'a', encrypted_blob: 'b' };
  expect((await ann.post('/quorid/vault/put', copy)).status).toBe(200);
  for (let i = 0; i < 8; i++) {
    gateway.advance(1);
    await ann.post('/quorid/register', { quor_id: `fern_${i}`, did: ann.did, nickname: '', avatar: '' });
  }
  const statuses = await Promise.all(
    Array.from({ length: 8 }, async (_, i) => (await fetch(`${gateway.origin}/quorid/fern_${i}`)).status),
  );
  expect(statuses).toEqual([404, 404, 404, 200, 200, 200, 200, 200]);
  const open = async () =>
    (await ann.post('/quorid/vault/fetch', { quor_id: copy.quor_id, auth_token: copy.auth_token })).status;
  expect(await open()).toBe(200);
  await gateway.advance(31 * 86_400_000);
  expect(await open()).toBe(404);
  expect(await answerOf(await fetch(`${gateway.origin}/quorid/by-did/${ann.did}`))).toMatchObject({
    quor_id: 'fern_7',
  });
});

test('an account copy opens only with its password, and only its owner can replace it', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const eve = await connectTestClient(gateway.origin);
  type Copy = { quor_id: string; did: string; auth_token: string; encrypted_blob: string; password_set_at?: number };
  const copy = { quor_id: 'fern', did: ann.did, auth_token: 'right', encrypted_blob: 'one' };
  const put = async (body: Copy, by?: TestClient) =>
    (await (by ?? ann).post('/quorid/vault/put', body, by ? {} : { Authorization: '' })).status;
  const fetchCopy = async (auth_token: string, quor_id = 'fern') =>
    answerOf(await ann.post('/quorid/vault/fetch', { quor_id, auth_token }));

  expect(await fetchCopy('right')).toMatchObject({ status: 404 });
  // A new account uploads its account copy before its first login.
  expect(await put(copy)).toBe(200);
  expect(await fetchCopy('right')).toMatchObject({ status: 200, ok: true, encrypted_blob: 'one' });
  const refused: [what: string, body: Copy, by: TestClient | undefined][] = [
    ['another password without a login', { ...copy, auth_token: 'wrong' }, undefined],
    ['the right one without a login, which would tell that it is right', { ...copy, encrypted_blob: 'x' }, undefined],
    ['another person with the password', { ...copy, did: eve.did }, undefined],
    ['a token of somebody else', copy, eve],
  ];
  for (const [what, body, by] of refused) expect(await put(body, by), what).toBe(401);
  expect(await fetchCopy('right')).toMatchObject({ encrypted_blob: 'one' });
  expect(await put({ ...copy, encrypted_blob: 'two' }, ann)).toBe(200);

  // Nobody has registered this handle yet, so Eve can store an account copy under it, too. Ann's account copy still opens.
  expect(await put({ ...copy, did: eve.did, auth_token: 'hers', encrypted_blob: 'hers' }, eve)).toBe(200);
  expect(await fetchCopy('right')).toMatchObject({ encrypted_blob: 'two' });
  await ann.post('/quorid/register', { quor_id: 'fern', did: ann.did });
  expect(await put({ ...copy, did: eve.did }, eve)).toBe(409);
  expect(await put({ ...copy, auth_token: 'new', encrypted_blob: 'three', password_set_at: 1 }, ann)).toBe(200);
  expect(await fetchCopy('new')).toMatchObject({ encrypted_blob: 'three' });
  // The former password no longer opens the account copy, because somebody may have seen that password.
  for (let i = 0; i < 10; i++) expect(await fetchCopy('right')).toMatchObject({ status: 401 });
  expect(await fetchCopy('new')).toMatchObject({ status: 429 });
  gateway.advance(15 * 60_000);
  expect(await fetchCopy('new')).toMatchObject({ status: 200 });
});

test('until a handle is registered, at most five people can store a copy of their account under it, and later its owner always can', async () => {
  const gateway = await runGateway();
  const people = await Promise.all(Array.from({ length: 7 }, () => connectTestClient(gateway.origin)));
  const put = async (by: TestClient) => {
    const copy = { quor_id: 'fern', did: by.did, auth_token: by.did, encrypted_blob: by.did };
    return (await by.post('/quorid/vault/put', copy)).status;
  };
  const statuses: number[] = [];
  for (const person of people) statuses.push(await put(person));
  expect(statuses).toEqual([200, 200, 200, 200, 200, 409, 409]);
  expect(await put(people[0]!)).toBe(200);
  await people[6]!.post('/quorid/register', { quor_id: 'fern', did: people[6]!.did });
  expect(await put(people[6]!)).toBe(200);
  for (const { did, post } of [people[6]!, ...people.slice(0, 5)])
    expect(await answerOf(await post('/quorid/vault/fetch', { quor_id: 'fern', auth_token: did }))).toMatchObject({
      encrypted_blob: did,
    });
});

test('when eight people store account copies under a free handle at the same time, only five succeed', async () => {
  const gateway = await runGateway();
  const people = await Promise.all(Array.from({ length: 8 }, () => connectTestClient(gateway.origin)));
  const put = async ({ did, post }: TestClient) =>
    (await post('/quorid/vault/put', { quor_id: 'fern', did, auth_token: did, encrypted_blob: did })).status;
  const statuses = await Promise.all(people.map(put));
  expect(statuses.sort()).toEqual([200, 200, 200, 200, 200, 409, 409, 409]);
});

test('a person can store account copies under 20 unregistered handles, and strangers cannot use up that limit in the person’s name', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const copy = { did: ann.did, auth_token: 't', encrypted_blob: 'b', nickname: 'Ann' };
  const put = async (quor_id: string, headers = {}) =>
    (await ann.post('/quorid/vault/put', { ...copy, quor_id }, headers)).status;
  for (let i = 0; i < 20; i++) {
    expect(await put(`forged_${i}`, { Authorization: '' })).toBe(200);
    expect(await put(`own_${i}`)).toBe(200);
  }
  expect([await put('forged', { Authorization: '' }), await put('own'), await put('own_1')]).toEqual([507, 507, 200]);
  expect((await ann.post('/quorid/register', { did: ann.did, quor_id: 'own' })).status).toBe(200);
  expect(await put('own')).toBe(200);
});

test('an account copy with another password is accepted only if this password was set after the present one', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const put = async (auth_token: string, password_set_at?: number) =>
    (
      await ann.post('/quorid/vault/put', {
        quor_id: 'fern',
        did: ann.did,
        auth_token,
        encrypted_blob: 'b',
        password_set_at,
      })
    ).status;
  const future = Date.now() + 1e12;
  const uploads: [what: string, auth_token: string, setAt: number, status: number][] = [
    ['the first', 'first', 0, 200],
    ['another password that was not set there', 'second', 0, 412],
    ['one that was', 'second', 10, 200],
    ['the same again', 'second', 0, 200],
    ['the former one', 'first', 0, 412],
    ['one that was set before', 'third', 9, 412],
    ['one from a clock that is years ahead', 'third', future, 200],
    ['a newer one', 'fourth', future, 200],
    ['one with a fraction', 'fifth', future + 0.5, 400],
    ['one that no calendar has', 'fifth', 1e300, 400],
  ];
  for (const [what, auth_token, setAt, status] of uploads) {
    gateway.advance(1_000);
    expect(await put(auth_token, setAt), what).toBe(status);
  }
});

test('after a password was changed, the former one opens no account copy of this person, under whichever handle', async () => {
  const gateway = await runGateway();
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const put = async (quor_id: string, password: string, password_set_at?: number, by = ann) => {
    const copy = { quor_id, did: by.did, auth_token: quor_id + password, encrypted_blob: by.did, password_set_at };
    return (await by.post('/quorid/vault/put', copy)).status;
  };
  const uploads: [what: string, quorId: string, password: string, setAt: number, status: number][] = [
    ['the first', 'fern', 'one', 10, 200],
    ['the same under another handle, without a date', 'moss', 'one', 0, 200],
    ['the same under a third', 'reed', 'one', 10, 200],
    ['a newer one', 'moss', 'two', 20, 200],
    ['the former one under a former handle', 'fern', 'one', 10, 412],
    ['without a date', 'fern', 'one', 0, 412],
    ['under a new handle', 'sage', 'one', 10, 412],
    ['the newer one under a former handle', 'fern', 'two', 20, 200],
    ['under a new handle, without a date', 'sage', 'two', 0, 200],
    ['once more', 'sage', 'two', 20, 200],
  ];
  for (const [what, ...upload] of uploads)
    expect(await put(...(upload.slice(0, 3) as [string, string, number])), what).toBe(upload[3]);
  // Eve's account copy under the same handle stays there. It does not make Ann's former password valid again.
  expect(await put('sage', 'hers', 30, eve)).toBe(200);
  expect(await put('sage', 'two', 20)).toBe(200);

  const open = async (quor_id: string, password: string) =>
    (await ann.post('/quorid/vault/fetch', { quor_id, auth_token: quor_id + password })).status;
  const handles = ['fern', 'moss', 'reed', 'sage'];
  for (const password of ['one', 'two', 'hers']) {
    gateway.advance(15 * 60_000);
    const opened: string[] = [];
    for (const handle of handles) if ((await open(handle, password)) === 200) opened.push(handle);
    expect([password, opened]).toEqual([
      password,
      { one: [], two: ['fern', 'moss', 'sage'], hers: ['sage'] }[password],
    ]);
  }
});

test('a password that was set while the clock was ahead does not block passwords that are set later', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const put = async (quor_id: string, password: string, password_set_at: number) => {
    const copy = { quor_id, did: ann.did, auth_token: quor_id + password, encrypted_blob: 'b', password_set_at };
    return (await ann.post('/quorid/vault/put', copy)).status;
  };
  const [hour, start] = [3_600_000, Date.now()];
  expect(await put('fern', 'one', start - hour)).toBe(200);
  gateway.advance(24 * hour);
  expect(await put('moss', 'two', start + 24 * hour)).toBe(200);
  gateway.advance(-23 * hour);
  expect(await put('moss', 'three', start + hour)).toBe(200);
  gateway.advance(48 * hour);
  expect(await put('reed', 'three', start + hour)).toBe(200);
});

test('account copies that a stranger stored in somebody’s name do not block copies of the real owner', async () => {
  const gateway = await runGateway();
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const put = async (quor_id: string, encrypted_blob: string, headers: Record<string, string>, more = {}) => {
    const body = JSON.stringify({ quor_id, did: ann.did, auth_token: encrypted_blob, encrypted_blob, ...more });
    return (await fetch(`${gateway.origin}/quorid/vault/put`, { method: 'POST', headers, body })).status;
  };
  const byAnn = { Authorization: `Bearer ${ann.token}` };
  await ann.post('/quorid/register', { quor_id: 'fern', did: ann.did });
  expect(await put('fern', 'of ann', byAnn)).toBe(200);
  gateway.advance(1_000);
  expect(await put('moss', 'of eve', {})).toBe(200);
  expect(await put('reed', 'of eve', {}, { password_set_at: Date.now() })).toBe(200);
  expect(await put('sage', 'of eve', { Authorization: `Bearer ${eve.token}` })).toBe(401);

  await ann.post('/quorid/register', { quor_id: 'reed', did: ann.did });
  expect(await put('reed', 'of ann', byAnn, { password_set_at: 1 })).toBe(200);
});

test('a changed contact list is refused if the device had not read the newest one, and only the owner can read the list', async () => {
  const gateway = await runGateway();
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const put = async (base: number, sealed: string) =>
    answerOf(await ann.post('/quorid/vault/people', { base, sealed }));
  const get = async (by: TestClient, rev = 0) =>
    answerOf(
      await fetch(`${gateway.origin}/quorid/vault/people?rev=${rev}`, {
        headers: { Authorization: `Bearer ${by.token}` },
      }),
    );
  expect(await get(ann)).toEqual({ status: 404, error: 'none' });
  expect(await put(0, 'one')).toEqual({ status: 200, rev: 1 });
  expect(await put(0, 'from another device')).toMatchObject({ status: 412 });
  expect(await put(0.5, 'of half a version')).toMatchObject({ status: 400 });
  expect(await put(1, 'two')).toEqual({ status: 200, rev: 2 });
  expect(await get(ann, 1)).toEqual({ status: 200, rev: 2, sealed: 'two' });
  expect(await get(ann, 2)).toEqual({ status: 200, rev: 2 });
  expect(await get(eve)).toMatchObject({ status: 404 });
  expect((await fetch(`${gateway.origin}/quorid/vault/people`)).status).toBe(401);
});

test('wrong guesses at a password do not lock out the account’s owner in a network where they have logged in before', async () => {
  const gateway = await runGateway({ trustedProxies: ['127.0.0.1'] });
  const ann = await connectTestClient(gateway.origin);
  await ann.post('/quorid/vault/put', { quor_id: 'fern', did: ann.did, auth_token: 'right', encrypted_blob: 'one' });
  const open = async (auth_token: string, from: string) =>
    (await ann.post('/quorid/vault/fetch', { quor_id: 'fern', auth_token }, { 'X-Forwarded-For': from })).status;
  const tries = await Promise.all(Array.from({ length: 12 }, () => open('guess', '203.0.113.5')));
  expect(tries.sort()).toEqual([...Array(10).fill(401), 429, 429]);
  expect(await open('right', '198.51.100.1')).toBe(200);
  // Attackers at many addresses share one limit for guesses at the password of this handle.
  for (let i = 0; i < 40; i++) await open('guess', `192.0.2.${i}`);
  expect(await open('right', '198.51.100.1')).toBe(429);
  gateway.advance(15 * 60_000);

  // In spite of the wrong guesses, the owner can sign in from a network where they have logged in before.
  const login = { quor_id: 'fern', did: ann.did };
  expect((await ann.post('/quorid/register', login, { 'X-Forwarded-For': '198.51.100.1' })).status).toBe(200);
  for (let i = 0; i < 50; i++) await open('guess', `192.0.2.${i}`);
  expect(await open('right', '192.0.3.1')).toBe(429);
  expect(await open('right', '198.51.100.77')).toBe(200);
  // Somebody at the owner's address guesses at the password of another handle until the gateway refuses further guesses. The owner can
  // still sign in from this address.
  const moss = { quor_id: 'moss', did: ann.did, auth_token: 'x', encrypted_blob: 'two' };
  await ann.post('/quorid/vault/put', moss);
  const headers = { 'X-Forwarded-For': '198.51.100.1' };
  const guess = async () => (await ann.post('/quorid/vault/fetch', { ...moss, auth_token: 'guess' }, headers)).status;
  for (let i = 0; i < 10; i++) expect(await guess()).toBe(401);
  expect([await guess(), await open('right', '198.51.100.1')]).toEqual([429, 200]);
  for (let i = 0; i < 10; i++) expect(await open('guess', '198.51.100.1')).toBe(401);
  expect(await open('right', '198.51.100.1')).toBe(429);
  gateway.advance(91 * 86_400_000);
  for (let i = 0; i < 50; i++) await open('guess', `192.0.2.${i}`);
  expect(await open('right', '198.51.100.1')).toBe(429);
});

test('a class behind one address can sign in on new laptops, even if every pupil mistypes their password once', async () => {
  const gateway = await runGateway();
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const put = (by: TestClient, quor_id: string, auth_token: string) =>
    by.post('/quorid/vault/put', { quor_id, did: by.did, auth_token, encrypted_blob: 'x' });
  const open = async (quor_id: string, auth_token: string) =>
    (await ann.post('/quorid/vault/fetch', { quor_id, auth_token })).status;
  for (let i = 0; i < 15; i++) {
    await put(ann, `pupil_${i}`, 'right');
    expect([await open(`pupil_${i}`, 'a typo'), await open(`pupil_${i}`, 'right')], `pupil ${i}`).toEqual([401, 200]);
  }
  // An attacker gains no further guesses at this password by opening account copies of their own, under the same handle or another one.
  await put(ann, 'fern', 'right');
  await put(eve, 'fern', 'hers');
  await put(eve, 'moss', 'hers');
  const guess = async () => {
    await Promise.all([open('fern', 'hers'), open('moss', 'hers')]);
    return open('fern', 'guess');
  };
  for (let i = 0; i < 10; i++) expect(await guess()).toBe(401);
  expect(await guess()).toBe(429);
});

test('opening their own account gives an attacker no further guesses at the passwords of others', async () => {
  const gateway = await runGateway();
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const open = async (quor_id: string, auth_token: string) =>
    (await eve.post('/quorid/vault/fetch', { quor_id, auth_token })).status;
  for (const [by, quor_id] of [[ann, 'fern'] as const, [eve, 'moss'] as const])
    await by.post('/quorid/vault/put', { quor_id, did: by.did, auth_token: quor_id, encrypted_blob: 'x' });
  await open('fern', 'guess');
  gateway.advance(14 * 60_000);
  for (let i = 0; i < 9; i++) expect(await open('moss', 'a typo')).toBe(401);
  gateway.advance(60_000);
  for (let i = 0; i < 5; i++) expect(await open('fern', 'guess')).toBe(401);
  expect(await open('moss', 'moss')).toBe(200);
  for (let i = 0; i < 5; i++) expect(await open('fern', 'guess')).toBe(401);
  await ann.post('/quorid/vault/put', { quor_id: 'ivy', did: ann.did, auth_token: 'ivy', encrypted_blob: 'x' });
  expect(await open('ivy', 'guess')).toBe(429);
});

test('only the owner learns under which handle their account copy is stored', async () => {
  const gateway = await runGateway();
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const copy = { quor_id: 'fern', did: ann.did, auth_token: 'right', encrypted_blob: 'x', password_set_at: 7 };
  const ask = async (headers: Record<string, string>, quorId = 'fern') =>
    answerOf(await fetch(`${gateway.origin}/quorid/vault/phrase?quor_id=${quorId}`, { headers }));
  const [byAnn, byEve] = [ann, eve].map(({ token }) => ({ Authorization: `Bearer ${token}` }));
  // Without a login, anybody can store an account copy that names Ann as its owner. So the gateway does not count it as hers.
  expect((await ann.post('/quorid/vault/put', copy, { Authorization: '' })).status).toBe(200);
  expect(await ask(byAnn!)).toEqual({ status: 404, error: 'none' });
  expect((await ann.post('/quorid/vault/put', copy)).status).toBe(200);
  const fern = { status: 200, quor_id: 'fern', password_set_at: 7 };
  expect([await ask(byAnn!), await ask(byAnn!, 'moss')]).toEqual([fern, fern]);
  expect([await ask(byEve!), await ask({})]).toMatchObject([{ status: 404 }, { status: 401 }]);
  // Ann stores a second account copy with the same password, under another handle.
  expect((await ann.post('/quorid/vault/put', { ...copy, quor_id: 'moss' })).status).toBe(200);
  expect([await ask(byAnn!), await ask(byAnn!, 'moss')]).toEqual([fern, { ...fern, quor_id: 'moss' }]);
});

test('an account copy under an unregistered handle is deleted after thirty days', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  for (const quor_id of ['fern', 'moss'])
    await ann.post('/quorid/vault/put', { quor_id, did: ann.did, auth_token: 'right', encrypted_blob: quor_id });
  await ann.post('/quorid/register', { quor_id: 'fern', did: ann.did });
  const open = async (quor_id: string) =>
    (await ann.post('/quorid/vault/fetch', { quor_id, auth_token: 'right' })).status;
  await gateway.advance(29 * 86_400_000);
  expect([await open('fern'), await open('moss')]).toEqual([200, 200]);
  await gateway.advance(2 * 86_400_000);
  expect([await open('fern'), await open('moss')]).toEqual([200, 404]);
});

test('published key bundles are returned unchanged, and unknown DIDs in a lookup are answered as not found', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const bundle = { identity_key: ann.identity.identityKey, keys: { one_time: ['a', 'b'] } };
  ann.send({
    action: 'PublishBundle',
    data: { bundle: { ...bundle, identity_key: createTestIdentity().identityKey } },
  });
  await ann.next('BUNDLE_REJECTED');
  ann.send({ action: 'PublishBundle', data: { bundle } });
  expect((await ann.next('BUNDLE_STORED')).did).toBe(ann.did);
  expect(await (await fetch(`${gateway.origin}/prekeys/${encodeURIComponent(ann.did)}`)).json()).toEqual(bundle);
  expect((await fetch(`${gateway.origin}/prekeys/${createTestIdentity().did}`)).status).toBe(404);
  const dids = ['did:quor:0123456789abcdef', ann.did, 7, createTestIdentity().did];
  const odd = { toString: 1 };
  expect(await (await ann.post('/prekeys/lookup', { dids: [odd] })).json()).toMatchObject({
    results: [{ found: false }],
  });
  expect(await (await ann.post('/prekeys/lookup', { dids })).json()).toEqual({
    results: dids.map((did) => (did === ann.did ? { did, found: true, bundle } : { did: String(did), found: false })),
  });
});

test('an access token is valid for one account and for thirty days', async () => {
  const dataDir = temporaryFolder();
  const first = await runGateway({ dataDir });
  const ann = await connectTestClient(first.origin);
  await connectTestClient(first.origin, { identity: ann.identity });
  const gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  const tryWith = async (token: string) =>
    (
      await fetch(`${gateway.origin}/push/unsubscribe`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}` },
        body: JSON.stringify({ did: ann.did }),
      })
    ).status;
  expect(await tryWith(ann.token)).toBe(200);
  const eve = createTestIdentity().did.slice(9);
  for (const wrong of [
    '',
    'x',
    eve + ann.token.slice(32),
    ann.token.replace(/.$/, (last) => (last === '0' ? '1' : '0')),
  ])
    expect(await tryWith(wrong)).toBe(401);
  gateway.advance(30 * 86_400_000);
  expect(await tryWith(ann.token)).toBe(401);
});
