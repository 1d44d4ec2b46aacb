/**
 * Estimates how long an attacker needs to guess a password, trying popular passwords first. The estimate is rough: letters that look like
 * words count as words.
 */
import { normalizePassword, PASSWORD_HASH_ROUNDS } from './passwordBox';

/** A graphics card of 2023 computes 22 billion SHA-256 hashes per second, and each round of the password hash takes two of them. */
const HASH_ROUNDS_PER_GRAPHICS_CARD_PER_SECOND = 11e9;
export const ASSUMED_ATTACKER_GRAPHICS_CARDS = 100;
const ATTACKER_PASSWORD_GUESSES_PER_SECOND =
  (ASSUMED_ATTACKER_GRAPHICS_CARDS * HASH_ROUNDS_PER_GRAPHICS_CARD_PER_SECOND) / PASSWORD_HASH_ROUNDS;

/** Popular passwords and parts of passwords, which attackers try first. */
const POPULAR_PASSWORDS = new Set(
  `password passwort qwe asd zxc qaz wsx abc iloveyou love admin root welcome letmein monkey dragon sunshine princess football
  baseball master shadow hello secret test halvex woaini nihao mima wodemima caonima zhongguo 520 1314 5201314`.split(
    /\s+/,
  ),
);
/** Sequences of the alphabet and the keyboard, such as "qwertyuiop", and mixtures of them. People use parts of these as passwords. */
const KEYBOARD_SEQUENCES =
  `12345678901234567890 abcdefghijklmnopqrstuvwxyz a1b2c3d4e5f6g7h8i9j0 1a2b3c4d5e6f7g8h9i0j 147258369 789456123
  qwertyuiopasdfghjklzxcvbnm qwertyuiop[] asdfghjkl;' zxcvbnm,./ qwertzuiop azertyuiop qweasdzxc !@#$%^&*()_+ 1qaz2wsx3edc4rfv5tgb
  !qaz@wsx#edc$rfv qazwsxedcrfvtgb zaq1xsw2cde3vfr4 1q2w3e4r5t6y7u8i9o0p q1w2e3r4t5y6u7i8o9p0`.split(/\s+/);
const KEYBOARD_SEQUENCES_FORWARDS_AND_BACKWARDS = [
  ...KEYBOARD_SEQUENCES,
  ...KEYBOARD_SEQUENCES.map((row) => [...row].reverse().join('')),
];
/**
 * The shortest part of a keyboard or alphabet sequence, such as "qwer", that counts as a sequence. Shorter parts occur in many normal
 * words.
 */
const MIN_KEYBOARD_SEQUENCE_LENGTH = 4;

/** The length of the longest keyboard or alphabet sequence with which the text begins. 0 if it is too short. */
function keyboardRunLength(text: string): number {
  const lower = text.toLowerCase();
  let length = 0;
  while (
    length < lower.length &&
    KEYBOARD_SEQUENCES_FORWARDS_AND_BACKWARDS.some((walk) => walk.includes(lower.slice(0, length + 1)))
  )
    length++;
  return length < MIN_KEYBOARD_SEQUENCE_LENGTH ? 0 : length;
}

/** Shortens repetitions, because they make a password hardly safer: "abcabcabc" becomes "abc". */
const withoutRepetitions = (text: string) => text.replace(/(..+?)\1+|(.)\2\2+/gsu, '$1$2');

/** Of longer passwords, only this many characters are examined, because the rest does not change the estimate. */
const MAX_PASSWORD_LENGTH_FOR_STRENGTH_ESTIMATE = 100;
/** The estimate assumes that an attacker tries this many common words, and combinations of them. */
const WORDS_TRIED_BY_ATTACKER = 20_000;
const AVERAGE_LENGTH_OF_WORD_IN_PASSWORD = 7;

/**
 * Each word of this list is a letter, followed by all letters that often come after it in English words and Chinese names. In random text,
 * almost half of the pairs are not in this list.
 */
const COMMON_LETTER_PAIRS = `abcdefghijklmnoprstuvwxyz babeijlmorstuvwy cacehiklnoqrstuy dadegijlmnortuvwy eabcdefghijklmnopqrstuvwxyz
  faefilortuy gadeghilmnortuy haeilmortuy iabcdefgklmnopqrstuvwxz jaeiou kaeilnouwy labcdefiklmnoprstuvwy mabefimnopsuy
  nacdefghijklmnopqrstuvwxyz oabcdefghijklmnoprstuvwxyz pabdeghikloprstuy qiu rabcdefghiklmnoprstuvwy sabcdefhiklmnopqstuwy
  tacdehilnoprstuwy uabcdefgilmnoprstuxyz vaeioy wadefhiklnors xacehioptuy yabcegilmnoprstu zaehiloyz`;
const followers = new Map(COMMON_LETTER_PAIRS.split(/\s+/).map((row) => [row[0], row.slice(1)]));
function readsLikeWords(letters: string): boolean {
  const odd = [...letters].filter((letter, i) => i > 0 && !followers.get(letters[i - 1])?.includes(letter)).length;
  return odd <= 1 || odd / letters.length < 0.2;
}

/** Characters that people use in place of letters, such as "@" for "a". */
const LETTER_BY_LOOKALIKE: Readonly<Record<string, string>> = { '@': 'a', 4: 'a', 3: 'e', 1: 'i', 0: 'o', $: 's' };

function triesForLetters(run: string): number {
  const lower = run.toLowerCase();
  const letters = lower.replace(/[^a-z]/g, (sign) => LETTER_BY_LOOKALIKE[sign]!);
  const isPlain = lower === run || run.slice(1) === lower.slice(1) || run === run.toUpperCase();
  const spellings = isPlain ? 2 : 2 ** run.length;
  if (POPULAR_PASSWORDS.has(letters)) return 50 * spellings;
  const random = 26 ** run.length;
  const words = WORDS_TRIED_BY_ATTACKER ** Math.max(1, Math.round(run.length / AVERAGE_LENGTH_OF_WORD_IN_PASSWORD));
  return spellings * (readsLikeWords(letters) ? Math.min(random, words) : random);
}

function triesForDigits(run: string): number {
  if (POPULAR_PASSWORDS.has(run)) return 50;
  if (/^(19|20)\d\d$/.test(run)) return 130;
  const isDate = /^((19|20)?\d\d(0\d|1[0-2])([0-2]\d|3[01])|([0-2]\d|3[01])(0\d|1[0-2])(19|20)?\d\d)$/.test(run);
  return isDate ? 100_000 : 10 ** run.length;
}

/** Chinese passwords usually consist of words of two characters, so each pair counts as one word. */
const triesForHan = (run: string) => 30_000 ** Math.ceil([...run].length / 2);
const triesForOthers = (run: string) => (/^[ ._-]$/.test(run) ? 3 : 33 ** run.length);

const PASSWORD_PART_KINDS: readonly [RegExp, (run: string) => number][] = [
  [/^[a-z]+([@4310$][a-z]+)*/i, triesForLetters],
  [/^\d+/, triesForDigits],
  [/^\p{Script=Han}+/u, triesForHan],
  [/^[^a-z\d\p{Script=Han}]+/iu, triesForOthers],
];

/** Splits off the first part of the password, and estimates how many guesses that part takes. */
function firstPart(text: string): [part: string, tries: number] {
  const walk = text.slice(0, keyboardRunLength(text));
  if (walk) return [walk, 30 * walk.length];
  const [pattern, triesFor] = PASSWORD_PART_KINDS.find(([pattern]) => pattern.test(text))!;
  const run = pattern.exec(text)![0];
  return [run, triesFor(run)];
}

/** The estimated time to guess this password, in seconds. */
export function guessTime(password: string): number {
  let rest = withoutRepetitions(normalizePassword(password).slice(0, MAX_PASSWORD_LENGTH_FOR_STRENGTH_ESTIMATE));
  let allTries = 1;
  const seen = new Set<string>();
  while (rest) {
    const [part, tries] = firstPart(rest);
    // If a part of the password is repeated, the repetition adds hardly any guesses.
    allTries *= seen.has(part) ? 2 : tries;
    seen.add(part);
    rest = rest.slice(part.length);
  }
  return allTries / ATTACKER_PASSWORD_GUESSES_PER_SECOND;
}
