/*
 * Turns the estimated time for guessing a password into a translated hint, colored by level.
 * `guessHint` shows nothing for a password that is too short, so no estimate is made for it.
 */
import { useT } from '../foundation/LocaleProvider';
import { getLocale } from '../foundation/translate';
import { ASSUMED_ATTACKER_GRAPHICS_CARDS, guessTime } from '../vault/guessTime';
import { isTooShort } from '../vault/passwordBox';
import styles from './entrance.module.css';

/**
 * A twelfth of the year below, which has 365.25 days.
 */
const MONTH_SECONDS = 2_629_800;
const YEAR_SECONDS = 31_557_600;

function timeText(seconds: number): string {
  // Gives whole months below one year and whole years from there on: 5,259,600 seconds become 2
  // months.
  const [unit, length] =
    seconds < YEAR_SECONDS ? (['month', MONTH_SECONDS] as const) : (['year', YEAR_SECONDS] as const);
  return new Intl.NumberFormat(getLocale(), { style: 'unit', unit, unitDisplay: 'long' }).format(
    Math.round(seconds / length),
  );
}

function GuessTime({ password }: { password: string }) {
  const t = useT();
  const seconds = guessTime(password);
  // Text and level have separate limits. At 500 years the text still names the time, while the
  // level is already `good`.
  const key = seconds < MONTH_SECONDS ? 'guessedSoon' : seconds > 1_000 * YEAR_SECONDS ? 'guessedNever' : 'guessedIn';
  const level = seconds < MONTH_SECONDS ? 'weak' : seconds < 100 * YEAR_SECONDS ? 'fair' : 'good';
  return (
    <span className={styles.guess} data-level={level}>
      {t(`vault.${key}`, { n: ASSUMED_ATTACKER_GRAPHICS_CARDS, time: timeText(seconds) })}
    </span>
  );
}

/** A hint below the field for a new password: how long an attacker needs to guess this password. Weak passwords are allowed. */
export const guessHint = (password: string) => !isTooShort(password) && <GuessTime password={password} />;
