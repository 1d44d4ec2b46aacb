/*
 * Shows a card that folds open to four numbered steps, with wording chosen for the phone's
 * manufacturer and brand. The battery and alarm steps reflect the state passed in and swap their
 * button for a tag when done. The other two have no such state and therefore keep their number.
 * Buttons only call the bridge; the card changes when its parent passes a new state.
 */
import { Check, CircleCheck, TriangleAlert } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { KeepAliveBridge } from '../../device/keepAliveBridge';
import { useLocale } from '../../foundation/LocaleProvider';
import { Button, Tag } from '../../ui';
import styles from './KeepAlivePanel.module.css';
import type { KeepAliveState } from './useKeepAlive';
import { keepAliveVendorTips } from './vendorTips';

/**
 * Instructions for the phone settings that the background service needs. They are open at first if one of these settings is missing or the
 * phone has stopped the service. The user can open and close them.
 */
export function KeepAliveWizard({ state, hasNewKills }: { state: KeepAliveState; hasNewKills: boolean }) {
  const { t, locale } = useLocale();
  // Null means that the user hasn't touched the card yet, which is different from having closed
  // it.
  const [choice, setChoice] = useState<boolean | null>(null);
  // Ties the button's `aria-controls` to the steps, and stays unique if the card is rendered more
  // than once.
  const id = useId();
  const { isBatteryReady, isAlarmReady, health } = state;
  // Covers the two permissions whose state is known. Auto-start and locking the task don't count,
  // so the card can say ready while those are still to do.
  const isReady = isBatteryReady && isAlarmReady;
  // Until the user chooses, this follows the state: the card closes by itself once both
  // permissions are granted and no new kills are reported. After a click, the choice wins, even if
  // a permission is lost later. `??` is needed here, since `||` would treat a chosen `false` as no
  // choice.
  const isOpen = choice ?? (!isReady || hasNewKills);
  // Before the phone has reported its health, the names are empty strings, and the tips must still
  // supply a label and steps.
  const tips = keepAliveVendorTips(health?.manufacturer ?? '', health?.brand ?? '', locale);
  const Icon = isReady ? CircleCheck : TriangleAlert;

  return (
    <section className={styles.card}>
      <button
        type="button"
        className={styles.head}
        data-tone={isReady ? 'success' : 'warning'}
        aria-expanded={isOpen}
        aria-controls={id}
        onClick={() => setChoice(!isOpen)}
      >
        <Icon size={20} aria-hidden="true" />
        <span>
          <strong>{t('keepAlive.wizard', { brand: tips.brandLabel })}</strong>
          <small>{t(isReady ? 'keepAlive.essentialsReady' : 'keepAlive.essentialsMissing')}</small>
        </span>
        <span>{t(isOpen ? 'keepAlive.collapse' : 'keepAlive.expand')}</span>
      </button>
      {isOpen && (
        <div id={id}>
          <ol className={styles.steps}>
            <Step
              number={1}
              title={t('keepAlive.battery')}
              done={isBatteryReady && t('keepAlive.on')}
              action={{ label: t('keepAlive.turnOn'), run: KeepAliveBridge.requestBatteryWhitelist }}
            >
              {t(isBatteryReady ? 'keepAlive.batteryReady' : 'keepAlive.batteryMissing')}
            </Step>
            <Step
              number={2}
              title={t('keepAlive.alarm')}
              done={isAlarmReady && t('keepAlive.allowed')}
              action={{ label: t('keepAlive.allow'), run: KeepAliveBridge.requestExactAlarmPermission }}
            >
              {t(isAlarmReady ? 'keepAlive.alarmReady' : 'keepAlive.alarmMissing')}
            </Step>
            <Step
              number={3}
              title={t('keepAlive.autoStart')}
              action={{ label: t('keepAlive.openSettings'), run: KeepAliveBridge.openAutoStartSettings }}
            >
              {tips.autoStartSteps}
            </Step>
            <Step number={4} title={t('keepAlive.lockTask')}>
              {tips.lockTaskTip}
            </Step>
          </ol>
          <div className={styles.buttons}>
            <Button small onClick={() => void KeepAliveBridge.openNotificationSettings()}>
              {t('keepAlive.notifications')}
            </Button>
            <Button small onClick={() => void KeepAliveBridge.openAppSettings()}>
              {t('keepAlive.appDetails')}
            </Button>
          </div>
        </div>
      )}
    </section>
  );
}

/**
 * What one step of the list needs. A step without `done` never counts as finished, and one without
 * `action` shows no button.
 */
type StepProps = {
  number: number;
  title: string;
  /** The text that replaces the button once the user has done this step of the instructions. */
  done?: string | false;
  /**
   * `run` is called as a method of this object, so the bridge functions passed here can't rely on
   * `this` being the bridge.
   */
  action?: { label: string; run(): Promise<void> };
  children: ReactNode;
};

/**
 * A non-empty `done` changes three things together: the number becomes a check mark, the tag takes
 * the button's place, and `data-done` is set for the styles. With `false` or no value, the
 * attribute is left out entirely, because React omits undefined ones.
 */
function Step({ number, title, done, action, children }: StepProps) {
  return (
    <li data-done={done ? '' : undefined}>
      <span className={styles.number}>{done ? <Check size={14} aria-hidden="true" /> : number}</span>
      <strong>{title}</strong>
      {done ? (
        <Tag tone="success">{done}</Tag>
      ) : (
        action && (
          <Button small onClick={() => void action.run()}>
            {action.label}
          </Button>
        )
      )}
      <p>{children}</p>
    </li>
  );
}
