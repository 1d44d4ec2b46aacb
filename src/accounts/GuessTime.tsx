import { useT } from '../foundation/LocaleProvider';
import { getLocale } from '../foundation/translate';
import { GUESSING_CARDS, guessTime } from '../vault/guessTime';
import { isTooShort } from '../vault/passwordBox';
import styles from './entrance.module.css';

const UNITS = [
  ['second', 1],
  ['minute', 60],
  ['hour', 3_600],
  ['day', 86_400],
  ['month', 2_629_800],
  ['year', 31_557_600],
] as const;
const MONTH = UNITS[4][1];
const YEAR = UNITS[5][1];

function timeText(seconds: number): string {
  const [unit, length] = UNITS.findLast(([, length]) => seconds >= length) ?? UNITS[0];
  return new Intl.NumberFormat(getLocale(), { style: 'unit', unit, unitDisplay: 'long' }).format(
    Math.round(seconds / length),
  );
}

function GuessTime({ password }: { password: string }) {
  const t = useT();
  const seconds = guessTime(password);
  const key = seconds < 1 ? 'guessedAtOnce' : seconds > 1_000 * YEAR ? 'guessedNever' : 'guessedIn';
  const level = seconds < MONTH ? 'weak' : seconds < 100 * YEAR ? 'fair' : 'good';
  return (
    <span className={styles.guess} data-level={level}>
      {t(`vault.${key}`, { n: GUESSING_CARDS, time: timeText(seconds) })}
    </span>
  );
}

/** Stands below the field for a new password: how soon it falls. Nobody is kept from taking it. */
export const guessHint = (password: string) => !isTooShort(password) && <GuessTime password={password} />;
