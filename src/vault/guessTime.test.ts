import { expect, test } from 'vitest';
import { guessTime } from './guessTime';

const [MINUTE, DAY, YEAR] = [60, 86_400, 31_557_600];

test.each([
  [
    'popular passwords are guessed immediately',
    0,
    1,
    ['', '123456', '19870412', 'password1', 'Password2024', 'aaaaaaaa', 'woaini1314', 'qwerty!'],
  ],
  [
    'keyboard sequences and repetitions are guessed immediately, even if they are long',
    0,
    1,
    [
      'q1w2e3r4t5y6',
      'qwertyuiopasdfghjkl',
      '1qaz@WSX3edc',
      '1234567890987654321',
      'abcabcabcabc',
      'P@ssw0rd123',
      '!@#$%^&*()_+',
    ],
  ],
  [
    'common words and names are guessed within minutes',
    0,
    10 * MINUTE,
    ['correct horse', 'zhangwei88', 'sunflower7', 'liverpool1965', 'Dragon!Dragon'],
  ],
  [
    'seven or eight random characters, or two words and a number, are guessed within a month',
    MINUTE,
    30 * DAY,
    ['k7#mQ2x', 'kfjwqpzm', 'tulip window 41'],
  ],
  [
    'long random passwords are not guessed within a lifetime',
    80 * YEAR,
    Infinity,
    ['correct horse battery staple', 'kV8#qLz2!mTx', '床前明月光疑是地上霜', 'x7qk2mvp9wzt4h'],
  ],
])('the app estimates how long it takes to guess a password: %s', (_when, least, most, passwords) => {
  for (const password of passwords) {
    expect(guessTime(password), password).toBeGreaterThanOrEqual(least);
    expect(guessTime(password), password).toBeLessThan(most);
  }
});
