import { type LucideIcon, MessageCircle, MonitorSmartphone, ShieldCheck, UserRound } from 'lucide-react';
import { useState } from 'react';
import { deviceSettings } from '../../device/deviceSettings';
import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import type { TextKey } from '../../foundation/texts/catalogs';
import { Button, Dialog } from '../../ui';
import styles from './onboarding.module.css';
import { ProfileSetupForm } from './ProfileSetupForm';
import { RestoreOverlay } from './RestoreOverlay';

type Card = { Icon: LucideIcon; title: TextKey; text: TextKey };

const INTRODUCTION_CARDS: readonly Card[] = [
  { Icon: ShieldCheck, title: 'onboarding.s1Title', text: 'onboarding.s1Desc' },
  { Icon: MonitorSmartphone, title: 'onboarding.s2Title', text: 'onboarding.s2Desc' },
  { Icon: UserRound, title: 'onboarding.profileTitle', text: 'onboarding.profileDesc' },
  { Icon: MessageCircle, title: 'onboarding.s4Title', text: 'onboarding.s4Desc' },
];
const INDEX_OF_INTRODUCTION_CARD_WITH_PROFILE_FORM = 2;
const INDEX_OF_LAST_INTRODUCTION_CARD = INTRODUCTION_CARDS.length - 1;

/** Four cards that introduce the app to a new user. They cannot be skipped, and come again until the user has finished the last one. */
export function OnboardingFlow({ onClose }: { onClose(): void }) {
  const t = useT();
  const store = useStore();
  const [at, setAt] = useState(0);
  const [isRestoring, setRestoring] = useState(false);
  const { Icon, title, text } = INTRODUCTION_CARDS[at]!;

  function goOn() {
    Haptics.light();
    if (at < INDEX_OF_LAST_INTRODUCTION_CARD) return setAt(at + 1);
    deviceSettings.isWelcomed.set(true);
    onClose();
  }

  return (
    <>
      <Dialog
        head={
          <div className={styles.head}>
            <span className={styles.step}>
              {at + 1} / {INTRODUCTION_CARDS.length}
            </span>
            <Icon key={at} className={styles.icon} size={30} aria-hidden="true" />
          </div>
        }
        title={t(title)}
        text={t(text)}
      >
        {at === INDEX_OF_INTRODUCTION_CARD_WITH_PROFILE_FORM ? (
          <ProfileSetupForm submitLabel={t('onboarding.profileContinue')} onSaved={() => setAt(at + 1)} />
        ) : (
          <Button
            variant="primary"
            wide
            autoFocus
            // Ignore the second click of a double click, which would skip the next card of the introduction.
            onClick={(event) => event.detail > 1 || goOn()}
          >
            {t(at === INDEX_OF_LAST_INTRODUCTION_CARD ? 'onboarding.enter' : 'onboarding.next')}
          </Button>
        )}
        {at === 0 && (
          <button
            type="button"
            className={styles.link}
            onClick={() => {
              Haptics.light();
              setRestoring(true);
            }}
          >
            {t('onboarding.restoreCta')}
          </button>
        )}
        {at === INDEX_OF_LAST_INTRODUCTION_CARD && (
          <button
            type="button"
            className={styles.link}
            onClick={() => {
              goOn();
              openSheet(store, 'recoveryWords', {});
            }}
          >
            {t('onboarding.words')}
          </button>
        )}
      </Dialog>
      {isRestoring && <RestoreOverlay onClose={() => setRestoring(false)} />}
    </>
  );
}
