import { expect, test } from 'vitest';
import { computeCallSas } from '../../crypto/callSas';
import { randomHex } from '../../foundation/bytes';
import { createCodeAgreement } from './codeAgreement';

const [OLD_FINGERPRINT, NEW_FINGERPRINT] = ['SHA-256: AB:CD', 'SHA-256: 01:23'];

/** One of the two devices. `seen` lists everything that this device sends and shows, in order. */
function openSide(isOldDevice: boolean, say: (text: string) => void = () => {}) {
  const [local, remote] = isOldDevice ? [OLD_FINGERPRINT, NEW_FINGERPRINT] : [NEW_FINGERPRINT, OLD_FINGERPRINT];
  const seen: string[] = [];
  const side = createCodeAgreement({
    ...{ isOldDevice, local, remote },
    say(said) {
      seen.push(JSON.stringify(said));
      say(JSON.stringify(said));
    },
    onCode: (code) => void seen.push(code),
  });
  return { ...side, seen };
}

test('while an account moves, both devices show the same six digits, the old device first', async () => {
  const words: [to: 'old' | 'fresh', text: string][] = [];
  const old = openSide(true, (text) => words.push(['fresh', text]));
  const fresh = openSide(false, (text) => words.push(['old', text]));
  for (const [to, text] of words) {
    await { old, fresh }[to].hear(text);
    if (fresh.seen.length < 2) continue;
    expect(fresh.seen.at(-1)).toMatch(/^\d{3} \d{3}$/);
    expect(old.seen).toContain(fresh.seen.at(-1));
  }
  expect(fresh.seen).toHaveLength(2);
});

test('an attacker in the place of the new device cannot make the old device show digits of their choice by trying many random numbers', async () => {
  const [ATTACKS, TRIES_PER_ATTACK] = [20, 300];
  let hits = 0;
  for (let i = 0; i < ATTACKS; i++) {
    const said: Record<string, string>[] = [];
    const old = openSide(true, (text) => said.push(JSON.parse(text)));
    // The attacker wants the old device to show digits with a certain ending, and tries random numbers until one of them gives such digits.
    const wanted = String(10 + i);
    const known = Object.values(said[0]!)[0]!;
    let number = '';
    for (let tries = 0; tries < TRIES_PER_ATTACK; tries++) {
      number = randomHex(32);
      if ((await computeCallSas(`${OLD_FINGERPRINT} ${known}`, `${NEW_FINGERPRINT} ${number}`)).endsWith(wanted)) break;
    }
    await old.hear(JSON.stringify({ number }));
    await old.hear(JSON.stringify({ number: randomHex(32) }));
    const codes = old.seen.filter((one) => /^\d/.test(one));
    expect(codes).toHaveLength(1);
    if (codes[0]!.endsWith(wanted)) hits++;
  }
  expect(hits).toBeLessThan(ATTACKS / 2);
});

test('the new device refuses a random number that does not match the hash it received before', async () => {
  const fresh = openSide(false);
  const number = randomHex(32);
  for (const text of [
    '',
    '{}',
    JSON.stringify({ number }),
    JSON.stringify({ hash: randomHex(32) }),
    JSON.stringify({ number }),
  ])
    await fresh.hear(text);
  expect(fresh.seen).toEqual([expect.stringContaining('number')]);
});
