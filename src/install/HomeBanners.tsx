/*
 * Renders a card with the steps for adding the app to the home screen, or renders nothing. The
 * choice is made once, at the first render, from the browser, the way the app was opened and a
 * value in local storage. Closing the card stores that value and hides the card at once, so later
 * mounts stay empty too.
 */
import { Share, Smartphone, SquarePlus, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Haptics } from '../device/haptics';
import { readLocal, writeLocal } from '../device/localStore';
import { isNativeShell } from '../device/nativeBridge';
import type { LocalKey } from '../device/persistedNames';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from '../ui';
import styles from './Card.module.css';

const INSTALL_CARD_CLOSED_KEY: LocalKey = 'halvex_hide_pwa_banner_v2';

const isIos = () => /iphone|ipad|ipod/i.test(navigator.userAgent);

/**
 * Whether to explain how to install the app: only in the browser of a phone, unless the app is installed or the user has closed the card.
 */
function isWanted(): boolean {
  const { userAgent, standalone } = navigator as Navigator & { standalone?: boolean };
  // `standalone` exists only in Safari on iOS and is undefined elsewhere, hence the comparison
  // with true. The media query covers other browsers.
  const isInstalled = isNativeShell() || standalone === true || matchMedia('(display-mode: standalone)').matches;
  const isMobile = isIos() || /android/i.test(userAgent) || matchMedia('(pointer: coarse)').matches;
  return isMobile && !isInstalled && readLocal(INSTALL_CARD_CLOSED_KEY) !== '1';
}

/** A card that explains how to add the app to the home screen. */
export function HomeBanners() {
  const t = useT();
  // React calls the function itself for the first value only, so later renders don't read storage
  // again.
  const [isShown, setShown] = useState(isWanted);
  if (!isShown) return null;

  function close() {
    Haptics.light();
    writeLocal(INSTALL_CARD_CLOSED_KEY, '1');
    setShown(false);
  }

  // A touch device that is recognised only by its coarse pointer gets the two Android steps.
  const steps: ReactNode[] = isIos()
    ? [
        <>
          {t('pwa.iosStep1')} <Share size={16} aria-hidden="true" />
        </>,
        <>
          {t('pwa.iosStep2')} <SquarePlus size={16} aria-hidden="true" />
        </>,
        t('pwa.iosStep3'),
      ]
    : [t('pwa.androidStep1'), t('pwa.androidStep2')];
  return (
    <section aria-label={t('pwa.homeTitle')} className={styles.card}>
      <div className={styles.head}>
        <span className={styles.icon}>
          <Smartphone size={22} />
        </span>
        <div className={styles.text}>
          <h2>{t('pwa.homeTitle')}</h2>
          <p className={styles.why}>{t('pwa.homeDesc')}</p>
        </div>
        <IconButton label={t('pwa.close')} onClick={close}>
          <X size={20} />
        </IconButton>
      </div>
      <ol className={styles.steps}>
        {steps.map((step, index) => (
          <li key={index}>
            <span>{step}</span>
          </li>
        ))}
      </ol>
    </section>
  );
}
