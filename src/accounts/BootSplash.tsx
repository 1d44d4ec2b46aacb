/*
 * Draws the start screen from the parent's props: the logo, a set of slides, and below them the
 * current state of the app. The index of the shown slide is the only state kept here. One timer
 * moves the slides on, and an independent one calls `onEnter`. `SplashState` picks what is shown
 * at the bottom: an error comes first, then the button to enter, and otherwise the progress bar.
 * The parent moves from one to the next by passing other props.
 */
import { ArrowRight, LockKeyhole, type LucideIcon, RotateCw, ShieldCheck, Timer, UserLock, Zap } from 'lucide-react';
import { type CSSProperties, useEffect, useState } from 'react';
import { useT } from '../foundation/LocaleProvider';
import type { TextKey } from '../foundation/texts/catalogs';
import { Button, classes, ProgressBar } from '../ui';
import styles from './BootSplash.module.css';
import entrance from './entrance.module.css';

const SPLASH_LOGO_PATH = './logo-mark.png';
/**
 * If `onEnter` is given from the start, the second slide appears after 2.4 s and the screen is
 * left after 3.2 s. The third would follow only at 4.8 s, so a new user sees it just by pressing
 * its dot.
 */
const WELCOME_SLIDE_INTERVAL_MS = 2_400;
const LEAVE_WELCOME_SCREEN_AUTOMATICALLY_AFTER_MS = 3_200;

/**
 * Holds text keys and not texts, so the slides are translated whenever they are drawn. `title` is
 * also the React key of the slide and its dot, so it must differ between slides. `tone` is a CSS
 * color that the slide's styles read as `--tone`.
 */
type Slide = { Icon: LucideIcon; title: TextKey; text: TextKey; badge: TextKey; tone: string };
const SPLASH_SLIDES: readonly Slide[] = [
  {
    Icon: LockKeyhole,
    title: 'splash.slide1Title',
    text: 'splash.slide1Desc',
    badge: 'splash.slide1Badge',
    tone: 'var(--accent)',
  },
  {
    Icon: ShieldCheck,
    title: 'splash.slide2Title',
    text: 'splash.slide2Desc',
    badge: 'splash.slide2Badge',
    tone: 'var(--success)',
  },
  {
    Icon: Zap,
    title: 'splash.slide3Title',
    text: 'splash.slide3Desc',
    badge: 'splash.slide3Badge',
    tone: 'var(--warning)',
  },
];

type Props = {
  /**
   * Shown with the progress bar, so it has no effect while there is an `error` or `onEnter`.
   * Without it, a text about connecting is shown.
   */
  statusText?: string;
  /**
   * Replaces the progress bar and the button to enter. `null` and an empty string both mean that
   * there is no error.
   */
  error?: string | null;
  /**
   * Without this function, an error is shown with no button to retry.
   */
  onRetry?(): void;
  /** Opens the sign-in screen, where an account can be restored even if this device's own data cannot be used. */
  onRestore?(): void;
  /**
   * Leaves the welcome screen, to sign up or in. Called by its button, or automatically after `LEAVE_WELCOME_SCREEN_AUTOMATICALLY_AFTER_MS`. Passing
   * another function restarts that timer.
   */
  onEnter?(): void;
  /**
   * Replaces the usual text of the button that calls `onEnter`.
   */
  enterLabel?: string;
};

/** The start screen: a welcome for new users, and a progress bar while an existing account opens or is removed from this device. */
export function BootSplash(props: Props) {
  // Taken out of `props` so that the timer below depends on this function alone. The `props`
  // object is a new one whenever the parent renders, which would restart the timer each time.
  const { onEnter } = props;
  const t = useT();
  const [current, setCurrent] = useState(0);

  useEffect(() => {
    // If the user prefers reduced motion, the slides only change by the buttons below them.
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    // The next index is computed from the latest one, so the interval can run unchanged while the
    // user presses dots. After the last slide, (2 + 1) % 3 leads back to 0. A press on a dot does
    // not restart the interval, so the chosen slide may stay for less than 2.4 s.
    const timer = setInterval(
      () => setCurrent((slide) => (slide + 1) % SPLASH_SLIDES.length),
      WELCOME_SLIDE_INTERVAL_MS,
    );
    return () => clearInterval(timer);
  }, []);

  useEffect(() => {
    // Without `onEnter` there is no timer, and clearing `undefined` does nothing. The cleanup
    // matters when the user presses the button first: once the screen is gone, `onEnter` must not
    // be called a second time.
    const timer = onEnter && setTimeout(onEnter, LEAVE_WELCOME_SCREEN_AUTOMATICALLY_AFTER_MS);
    return () => clearTimeout(timer);
  }, [onEnter]);

  return (
    <main className={entrance.window}>
      <div className={classes(entrance.column, styles.splash)}>
        <header className={styles.head}>
          <div className={styles.logo}>
            <img src={SPLASH_LOGO_PATH} alt="Halvex" width={76} height={76} />
          </div>
          <h1>Halvex</h1>
          <span className={styles.badge}>
            <UserLock size={14} />
            {t('splash.badge')}
          </span>
        </header>
        <div className={styles.slides}>
          {SPLASH_SLIDES.map(({ Icon, title, text, badge, tone }, index) => (
            <section
              key={title}
              className={styles.slide}
              data-shown={index === current || undefined}
              style={{ '--tone': tone } as CSSProperties}
            >
              <span className={styles.icon}>
                <Icon size={24} />
              </span>
              <span className={styles.badge}>{t(badge)}</span>
              <h2>{t(title)}</h2>
              <p>{t(text)}</p>
            </section>
          ))}
        </div>
        <div className={styles.dots}>
          {SPLASH_SLIDES.map(({ title }, index) => (
            <button
              key={title}
              type="button"
              aria-label={t(title)}
              aria-current={index === current || undefined}
              onClick={() => setCurrent(index)}
            />
          ))}
        </div>
        <div className={styles.state}>
          <SplashState {...props} />
        </div>
        <footer className={styles.foot} lang="en">
          Zero Knowledge • Self-Custody • Post-Quantum
        </footer>
      </div>
    </main>
  );
}

/**
 * Gets the same props as `BootSplash` and returns at the first case that applies. Retry and
 * restore are offered independently of each other, so an error may come with both buttons, one or
 * none.
 */
function SplashState({ statusText, error, onRetry, onRestore, onEnter, enterLabel }: Props) {
  const t = useT();
  if (error)
    return (
      <>
        <p className={styles.error} role="alert">
          {error}
        </p>
        {onRetry && (
          <Button icon={<RotateCw size={18} />} onClick={onRetry}>
            {t('splash.retry')}
          </Button>
        )}
        {onRestore && (
          <Button small onClick={onRestore}>
            {t('vault.switchAccountOrRestore')}
          </Button>
        )}
      </>
    );
  if (onEnter)
    return (
      <>
        <Button variant="primary" wide onClick={onEnter}>
          {enterLabel ?? t('splash.enter')}
          <ArrowRight size={18} />
        </Button>
        <p>
          <Timer size={14} />
          {t('splash.autoEnter')}
        </p>
      </>
    );
  // Used twice: as the label of the progress bar and as the visible line, whose `status` role lets
  // screen readers announce a change.
  const status = statusText ?? t('splash.connecting');
  return (
    <>
      <ProgressBar label={status} />
      <p role="status">
        <LockKeyhole size={14} />
        {status}
      </p>
    </>
  );
}
