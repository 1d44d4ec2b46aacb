import { expect, test } from 'vitest';
import { createPushQueue } from './pushQueue';

function start() {
  let time = 0;
  const queue = createPushQueue({ now: () => time, report() {} });
  /**
   * The push notifications that were sent to push services, in order. Each has functions by which the test decides what the push service
   * answers.
   */
  const posts: { name: string; rank: string; answer(): void; refuse(): void; fallSilent(): void }[] = [];
  const outcomes: string[] = [];
  const settle = async () => {
    for (let i = 0; i < 5; i++) await new Promise(setImmediate);
  };
  return {
    posts,
    settle,
    ended: () => outcomes.length,
    outcomes,
    roomAt: queue.roomAt,
    names: () => posts.map(({ name }) => name),
    wait(ms: number) {
      time += ms;
    },
    add(did: string, host: string, rank: 'call' | 'friend' | 'other' = 'other', source = did) {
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
      queue.add({ did, source, host, rank, run, end: (outcome) => outcomes.push(outcome) });
    },
  };
}

test('push services that never answer delay nobody, and are tried less and less often', async () => {
  const { add, posts, names, settle, wait, ended } = start();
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
  // The queue has reported for each push notification how it ended, even if it was never sent.
  expect(ended()).toBe(1 + 1_990 + 50 + 1 + 60);
});

test('if calls from one network cause a thousand slow pushes, pushes about messages and calls from other networks are not delayed', async () => {
  const { add, posts, names, settle } = start();
  for (const host of ['good', 'slow']) add('ann', host);
  for (const post of posts.splice(0)) post.answer();
  await settle();
  for (let eve = 0; eve < 1_000; eve++) add(`eve ${eve}`, 'slow', 'call', 'her network');
  expect(posts.length).toBeLessThan(100);
  for (const rank of ['other', 'call'] as const) {
    add('ann', 'good', rank, 'another one');
    expect(names().at(-1)).toBe('ann good');
  }
  for (let round = 0; round < 100; round++) {
    for (const post of posts.splice(0)) post.answer();
    await settle();
  }
  expect(posts).toEqual([]);
});

test('if a push service stops answering, all pushes that wait for it end, too', async () => {
  const { add, posts, settle, wait, ended } = start();
  add('ann', 'slow');
  posts.pop()!.answer();
  await settle();
  for (let eve = 0; eve < 1_000; eve++) add(`eve ${eve}`, 'slow', 'call', 'her network');
  wait(15_000);
  while (posts.length) {
    for (const post of posts.splice(0)) post.fallSilent();
    await settle();
  }
  expect(ended()).toBe(1 + 1_000);
});

test('at most ten pushes to one person are sent at the same time, and pushes about calls are sent first', async () => {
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

test('a push about a friend’s message reaches a phone in spite of thousands of pushes about messages from strangers', async () => {
  const { add, posts, settle, ended } = start();
  add('ann', 'good');
  posts.pop()!.answer();
  await settle();
  for (let i = 0; i < 1_000; i++) add('ann', 'good');
  add('ann', 'good', 'friend');
  for (let i = 0; i < 1_000; i++) add('ann', 'good');
  // More push notifications wait for Ann than allowed, so most of those about messages of strangers were discarded.
  expect(ended()).toBe(1 + 2_001 - 10 - 200);
  posts[0]!.answer();
  await settle();
  expect(posts.map(({ rank }) => rank).indexOf('friend')).toBe(10);
});

test('a push service that refuses everybody gets only a few pushes until it accepts one, and a phone whose pushes are refused delays no others', async () => {
  const { add, posts, outcomes, settle, wait, roomAt } = start();
  const refuse = async (did: string) => {
    add(did, 'good');
    posts.pop()!.refuse();
    await settle();
  };
  add('ann', 'good');
  posts.pop()!.answer();
  await settle();
  wait(1_000);
  for (let i = 0; i < 50; i++) await refuse('eve');
  expect([outcomes.at(-1), roomAt('good') > 1]).toEqual(['refused', true]);

  for (let i = 0; i < 2; i++) await refuse(`person ${i}`);
  expect([outcomes.at(-1), roomAt('good')]).toEqual(['away', 0]);
  add('ann', 'good');
  expect([posts.length, outcomes.at(-1)]).toEqual([0, 'away']);
  for (const hasRecovered of [false, true]) {
    wait(15_000);
    expect(roomAt('good')).toBe(1);
    add('ann', 'good');
    add('bob', 'good');
    // Two push notifications wait, but only one is sent, to find out whether the push service works again.
    expect([posts.length, roomAt('good')]).toEqual([1, 0]);
    if (hasRecovered) posts.pop()!.answer();
    else posts.pop()!.refuse();
    await settle();
    expect([posts.length, roomAt('good') > 1]).toEqual(hasRecovered ? [1, true] : [0, false]);
  }
});
