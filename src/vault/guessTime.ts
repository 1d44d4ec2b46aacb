/**
 * How long somebody needs who has a copy of what a password seals, and tries those that people choose before all others. A rough
 * figure: it takes letters for words wherever they read like some.
 */
import { PASSWORD_ROUNDS, usualForm } from './passwordBox';

/** One graphics card of 2023 hashes 22 thousand million times a second, and each round takes two. */
const ROUNDS_PER_CARD = 11e9;
export const GUESSING_CARDS = 100;
const GUESSES_PER_SECOND = (GUESSING_CARDS * ROUNDS_PER_CARD) / PASSWORD_ROUNDS;

/** Everybody begins with these, and with what is made of them. */
const USUAL = new Set(
  `password passwort qwe asd zxc qaz wsx abc iloveyou love admin root welcome letmein monkey dragon sunshine princess football
  baseball master shadow hello secret test halvex woaini nihao mima wodemima caonima zhongguo 520 1314 5201314`.split(
    /\s+/,
  ),
);
/** Along the alphabet and the keyboard, and both by turns. */
const ROWS =
  `12345678901234567890 abcdefghijklmnopqrstuvwxyz a1b2c3d4e5f6g7h8i9j0 1a2b3c4d5e6f7g8h9i0j 147258369 789456123
  qwertyuiopasdfghjklzxcvbnm qwertyuiop[] asdfghjkl;' zxcvbnm,./ qwertzuiop azertyuiop qweasdzxc !@#$%^&*()_+ 1qaz2wsx3edc4rfv5tgb
  !qaz@wsx#edc$rfv qazwsxedcrfvtgb zaq1xsw2cde3vfr4 1q2w3e4r5t6y7u8i9o0p q1w2e3r4t5y6u7i8o9p0`.split(/\s+/);
const WALKS = [...ROWS, ...ROWS.map((row) => [...row].reverse().join(''))];
/** Shorter ones stand in many words. */
const SHORTEST_WALK = 4;

/** How far the text begins as such a walk. */
function walkLength(text: string): number {
  const lower = text.toLowerCase();
  let length = 0;
  while (length < lower.length && WALKS.some((walk) => walk.includes(lower.slice(0, length + 1)))) length++;
  return length < SHORTEST_WALK ? 0 : length;
}

/** Whatever is said again and again is said once. */
const withoutEchoes = (text: string) => text.replace(/(..+?)\1+|(.)\2\2+/gsu, '$1$2');

/** More change nothing. */
const MOST_SIGNS = 100;
const WORDS = 20_000;
const LETTERS_OF_WORD = 7;

/** Which letters follow which in English words and Chinese names. Of random ones nearly half do not. */
const FOLLOWERS = `abcdefghijklmnoprstuvwxyz babeijlmorstuvwy cacehiklnoqrstuy dadegijlmnortuvwy eabcdefghijklmnopqrstuvwxyz
  faefilortuy gadeghilmnortuy haeilmortuy iabcdefgklmnopqrstuvwxz jaeiou kaeilnouwy labcdefiklmnoprstuvwy mabefimnopsuy
  nacdefghijklmnopqrstuvwxyz oabcdefghijklmnoprstuvwxyz pabdeghikloprstuy qiu rabcdefghiklmnoprstuvwy sabcdefhiklmnopqstuwy
  tacdehilnoprstuwy uabcdefgilmnoprstuxyz vaeioy wadefhiklnors xacehioptuy yabcegilmnoprstu zaehiloyz`;
const followers = new Map(FOLLOWERS.split(/\s+/).map((row) => [row[0], row.slice(1)]));
function readsLikeWords(letters: string): boolean {
  const odd = [...letters].filter((letter, i) => i > 0 && !followers.get(letters[i - 1])?.includes(letter)).length;
  return odd <= 1 || odd / letters.length < 0.2;
}

/** Signs that stand for letters within a word. */
const LETTER_OF: Readonly<Record<string, string>> = { '@': 'a', 4: 'a', 3: 'e', 1: 'i', 0: 'o', $: 's' };

function triesForLetters(run: string): number {
  const lower = run.toLowerCase();
  const letters = lower.replace(/[^a-z]/g, (sign) => LETTER_OF[sign]!);
  const isPlain = lower === run || run.slice(1) === lower.slice(1) || run === run.toUpperCase();
  const spellings = isPlain ? 2 : 2 ** run.length;
  if (USUAL.has(letters)) return 50 * spellings;
  const random = 26 ** run.length;
  const words = WORDS ** Math.max(1, Math.round(run.length / LETTERS_OF_WORD));
  return spellings * (readsLikeWords(letters) ? Math.min(random, words) : random);
}

function triesForDigits(run: string): number {
  if (USUAL.has(run)) return 50;
  if (/^(19|20)\d\d$/.test(run)) return 130;
  const isDate = /^((19|20)?\d\d(0\d|1[0-2])([0-2]\d|3[01])|([0-2]\d|3[01])(0\d|1[0-2])(19|20)?\d\d)$/.test(run);
  return isDate ? 100_000 : 10 ** run.length;
}

/** Chinese is chosen in words of two signs. */
const triesForHan = (run: string) => 30_000 ** Math.ceil([...run].length / 2);
const triesForOthers = (run: string) => (/^[ ._-]$/.test(run) ? 3 : 33 ** run.length);

const KINDS: readonly [RegExp, (run: string) => number][] = [
  [/^[a-z]+([@4310$][a-z]+)*/i, triesForLetters],
  [/^\d+/, triesForDigits],
  [/^\p{Script=Han}+/u, triesForHan],
  [/^[^a-z\d\p{Script=Han}]+/iu, triesForOthers],
];

/** With what the text begins, and how many tries that takes. */
function firstPart(text: string): [part: string, tries: number] {
  const walk = text.slice(0, walkLength(text));
  if (walk) return [walk, 30 * walk.length];
  const [pattern, triesFor] = KINDS.find(([pattern]) => pattern.test(text))!;
  const run = pattern.exec(text)![0];
  return [run, triesFor(run)];
}

/** In seconds. */
export function guessTime(password: string): number {
  let rest = withoutEchoes(usualForm(password).slice(0, MOST_SIGNS));
  let allTries = 1;
  const seen = new Set<string>();
  while (rest) {
    const [part, tries] = firstPart(rest);
    // What is said twice is hardly harder to guess.
    allTries *= seen.has(part) ? 2 : tries;
    seen.add(part);
    rest = rest.slice(part.length);
  }
  return allTries / GUESSES_PER_SECOND;
}
