import { expect, test } from 'vitest';
import { createPushQueue } from './pushQueue';

function start() {
  let time = 0;
  const queue = createPushQueue({ now: () => time, report() {} });
  /** Posts that have left, in order, and how each of them may end. */
  const posts: { name: string; rank: string; answer(): void; refuse(): void; fallSilent(): void }[] = [];
  let ended = 0;
  const settle = async () => {
    for (let i = 0; i < 5; i++) await new Promise(setImmediate);
  };
  return {
    posts,
    settle,
    ended: () => ended,
    retry: queue.retry,
    forget: queue.forget,
    names: () => posts.map(({ name }) => name),
    wait(ms: number) {
      time += ms;
    },
    add(did: string, host: string, rank: 'call' | 'friend' | 'other' = 'other', about = host, source = did) {
      const run = () =>
        new Promise<boolean>((resolve, reject) => {
          const silence = Object.assign(new Error('aborted'), { code: 'ABORT_ERR' });
          posts.push({
            name: `${did} ${host}`,
            rank,
            answer: () => resolve(true),
            refuse: () => resolve(false),
            fallSilent: () => reject(silence),
          });
        });
      queue.add({ did, source, host, about, rank, run, end: () => ended++ });
    },
  };
}

test('hosts that never answer hold up nobody, and are asked less and less', async () => {
  const { add, posts, names, settle, wait, ended, retry } = start();
  add('ann', 'good');
  posts.pop()!.answer();
  await settle();
  for (let letter = 0; letter < 199; letter++) for (let i = 0; i < 10; i++) add('eve', `silent ${i}`);
  for (let other = 0; other < 50; other++) add(`eve ${other}`, `silent ${other}`);
  expect(posts).toHaveLength(20);
  add('ann', 'good');
  expect(names().at(-1)).toBe('ann good');

  const asked: number[] = [];
  for (let minute = 0; minute < 60; minute++) {
    while (posts.length) {
      for (const post of posts.splice(0)) post.fallSilent();
      await settle();
    }
    wait(60_000);
    add('eve', 'silent 0');
    asked.push(posts.length);
  }
  const count = (from: number, to: number) => asked.slice(from, to).reduce((sum, posts) => sum + posts, 0);
  expect([count(0, 5) >= 4, count(20, 60) <= 5, count(20, 60) > 0]).toEqual([true, true, true]);
  while (posts.length) {
    for (const post of posts.splice(0)) post.fallSilent();
    await settle();
  }
  // The one host that had answered before is asked once more.
  retry();
  expect(names()).toEqual(['ann good']);
  posts.pop()!.answer();
  await settle();
  // Every letter hears that nobody has to see to it any more.
  expect(ended()).toBe(1 + 1_990 + 50 + 1 + 60);
});

test('thousands of accounts of one network, whose phones take their time, hold up no call of others', async () => {
  const { add, posts, names, settle } = start();
  for (const host of ['good', 'slow']) add('ann', host);
  for (const post of posts.splice(0)) post.answer();
  await settle();
  for (let eve = 0; eve < 1_000; eve++) add(`eve ${eve}`, 'slow', 'call', `${eve}`, 'her network');
  expect(posts.length).toBeLessThan(100);
  for (const rank of ['other', 'call'] as const) {
    add('ann', 'good', rank, rank, 'another one');
    expect(names().at(-1)).toBe('ann good');
  }
  for (let round = 0; round < 100; round++) {
    for (const post of posts.splice(0)) post.answer();
    await settle();
  }
  expect(posts).toEqual([]);
});

test('when a service falls silent, whoever still waits for a turn hears of it, too', async () => {
  const { add, posts, settle, wait, ended } = start();
  add('ann', 'slow');
  posts.pop()!.answer();
  await settle();
  for (let eve = 0; eve < 1_000; eve++) add(`eve ${eve}`, 'slow', 'call', `${eve}`, 'her network');
  wait(15_000);
  while (posts.length) {
    for (const post of posts.splice(0)) post.fallSilent();
    await settle();
  }
  expect(ended()).toBe(1 + 1_000);
});

test('each person has a share, calls go first, and a host that is away for a moment is soon asked again', async () => {
  const { add, posts, names, settle, wait } = start();
  add('ann', 'good');
  posts.pop()!.answer();
  await settle();
  for (let person = 0; person < 18; person++) for (let i = 0; i < 30; i++) add(`busy ${person}`, 'good');
  expect(posts).toHaveLength(180);
  add('ann', 'good');
  add('bob', 'good', 'call');
  expect(posts).toHaveLength(180);
  for (const post of posts.splice(0, 2)) post.answer();
  await settle();
  expect(names().slice(-2)).toEqual(['bob good', 'ann good']);

  wait(15_000);
  while (posts.length) {
    for (const post of posts.splice(0)) post.fallSilent();
    await settle();
  }
  add('ann', 'good');
  expect(posts).toEqual([]);
  wait(2_000);
  for (let i = 0; i < 5; i++) add('ann', 'good');
  expect(posts).toHaveLength(1);
  posts.pop()!.answer();
  await settle();
  expect(posts).toHaveLength(4);
});

test('a friend rings a phone through a flood of strangers', async () => {
  const { add, posts, settle, ended } = start();
  add('ann', 'good');
  posts.pop()!.answer();
  await settle();
  for (let i = 0; i < 1_000; i++) add('ann', 'good');
  add('ann', 'good', 'friend');
  for (let i = 0; i < 1_000; i++) add('ann', 'good');
  // The others have to give way.
  expect(ended()).toBe(1 + 2_001 - 10 - 200);
  posts[0]!.answer();
  await settle();
  expect(posts.map(({ rank }) => rank).indexOf('friend')).toBe(10);

  // Nor do they take the places for another try.
  const later = start();
  for (let i = 0; i < 21; i++) {
    later.add('ann', 'good', i < 20 ? 'other' : 'friend', `about ${i}`);
    later.posts.pop()!.refuse();
    await later.settle();
  }
  later.wait(3_000);
  later.retry();
  later.posts[0]!.answer();
  await later.settle();
  expect(later.posts.map(({ rank }) => rank)).toContain('friend');
});

test('what was on its way when its reader came is not tried again, and what is new is', async () => {
  const { add, posts, settle, wait, retry, forget } = start();
  add('ann', 'good');
  posts.pop()!.answer();
  await settle();
  for (const isThere of [true, false]) {
    add('ann', 'good');
    if (isThere) forget('ann');
    posts.pop()!.fallSilent();
    await settle();
    wait(3_000);
    retry();
    expect(posts).toHaveLength(isThere ? 0 : 1);
  }
});
