import { useT } from '../foundation/LocaleProvider';
import { getLocale } from '../foundation/translate';
import { GUESSING_CARDS, guessTime } from '../vault/guessTime';
import { isTooShort } from '../vault/passwordBox';
import styles from './entrance.module.css';

const MONTH = 2_629_800;
const YEAR = 31_557_600;

function timeText(seconds: number): string {
  const [unit, length] = seconds < YEAR ? (['month', MONTH] as const) : (['year', YEAR] as const);
  return new Intl.NumberFormat(getLocale(), { style: 'unit', unit, unitDisplay: 'long' }).format(
    Math.round(seconds / length),
  );
}

function GuessTime({ password }: { password: string }) {
  const t = useT();
  const seconds = guessTime(password);
  const key = seconds < MONTH ? 'guessedSoon' : seconds > 1_000 * YEAR ? 'guessedNever' : 'guessedIn';
  const level = seconds < MONTH ? 'weak' : seconds < 100 * YEAR ? 'fair' : 'good';
  return (
    <span className={styles.guess} data-level={level}>
      {t(`vault.${key}`, { n: GUESSING_CARDS, time: timeText(seconds) })}
    </span>
  );
}

/** Stands below the field for a new password: how soon it falls. Nobody is kept from taking it. */
export const guessHint = (password: string) => !isTooShort(password) && <GuessTime password={password} />;
