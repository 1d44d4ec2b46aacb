/**
 * How long somebody needs who has a copy of what a password seals, and tries those that people choose before all others. A rough
 * figure: it takes letters for words wherever they read like some.
 */
import { PASSWORD_ROUNDS } from './passwordBox';

/** One graphics card of 2023 hashes 22 thousand million times a second, and each round takes two. */
const ROUNDS_PER_CARD = 11e9;
export const GUESSING_CARDS = 100;
const GUESSES_PER_SECOND = (GUESSING_CARDS * ROUNDS_PER_CARD) / PASSWORD_ROUNDS;

/** Everybody begins with these, and with what is made of them. */
const USUAL = new Set(
  `password passwort qwerty qwertyuiop qwertz asdf asdfgh asdfghjkl zxcvbn zxcvbnm qwe asd zxc qaz wsx abc abcd abcdef abcdefg aaa
  iloveyou love admin root welcome letmein monkey dragon sunshine princess football baseball master shadow hello secret test
  halvex woaini nihao mima wodemima caonima zhongguo`.split(/\s+/),
);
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

const isOneSign = (run: string) => new Set(run).size === 1;
/** 1234, 8765, 2468. */
function isRow(digits: string): boolean {
  const steps = new Set([...digits].slice(1).map((digit, i) => Number(digit) - Number(digits[i])));
  return steps.size === 1;
}

function triesForLetters(run: string): number {
  const letters = run.toLowerCase();
  const isPlain = letters === run || run.slice(1) === letters.slice(1) || run === run.toUpperCase();
  const spellings = isPlain ? 2 : 2 ** run.length;
  if (USUAL.has(letters) || isOneSign(letters)) return 50 * spellings;
  const random = 26 ** run.length;
  const words = WORDS ** Math.max(1, Math.round(run.length / LETTERS_OF_WORD));
  return spellings * (readsLikeWords(letters) ? Math.min(random, words) : random);
}

function triesForDigits(run: string): number {
  if (isRow(run) || /^(520|1314|5201314|123123|112233)$/.test(run)) return 30 * run.length;
  if (/^(19|20)\d\d$/.test(run)) return 130;
  const isDate = /^((19|20)?\d\d(0\d|1[0-2])([0-2]\d|3[01])|([0-2]\d|3[01])(0\d|1[0-2])(19|20)?\d\d)$/.test(run);
  return isDate ? 100_000 : 10 ** run.length;
}

/** Chinese is chosen in words of two signs. */
const triesForHan = (run: string) => 30_000 ** Math.ceil([...run].length / 2);
const triesForOthers = (run: string) => (/^[ ._-]$/.test(run) ? 3 : isOneSign(run) ? 30 : 33 ** run.length);

const KINDS: readonly [RegExp, (run: string) => number][] = [
  [/^[a-z]+/i, triesForLetters],
  [/^\d+/, triesForDigits],
  [/^\p{Script=Han}+/u, triesForHan],
  [/^[^a-z\d\p{Script=Han}]+/iu, triesForOthers],
];

/** In seconds. */
export function guessTime(password: string): number {
  let rest = password.normalize('NFKC').trim();
  let tries = 1;
  const seen = new Set<string>();
  while (rest) {
    const [kind, triesFor] = KINDS.find(([pattern]) => pattern.test(rest))!;
    const run = kind.exec(rest)![0];
    // What is said twice is hardly harder to guess.
    tries *= seen.has(run) ? 2 : triesFor(run);
    seen.add(run);
    rest = rest.slice(run.length);
  }
  return tries / GUESSES_PER_SECOND;
}
