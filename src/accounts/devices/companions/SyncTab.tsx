/*
 * Offers the simulated syncs, one card each. The history card lets the user choose a period and
 * follows the run through progress reports, while the other cards make a single call and show the
 * text it returns. The simulation does the work, and each card keeps its own result in local
 * state. Leaving the tab therefore clears the results, and a history run that is still going must
 * not touch its card afterwards.
 */
import { BookUser, Check, MailCheck, RefreshCw, Users, Wifi } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Haptics } from '../../../device/haptics';
import { useT } from '../../../foundation/LocaleProvider';
import { Button, ProgressBar, SegmentedControl } from '../../../ui';
import styles from './companions.module.css';
import type { Simulation } from './createSimulation';
import type { SyncProgress } from './HistorySyncSimulator';

/**
 * The initial choice of 30 days in HistoryCard has to be one of these, or no segment would be
 * selected at first.
 */
const SIMULATED_HISTORY_SYNC_OPTIONS_DAYS = [7, 30, 90] as const;

export function SyncTab({ simulation }: { simulation: Simulation }) {
  const t = useT();
  return (
    <>
      <HistoryCard simulation={simulation} />
      <ActionCard
        icon={<Users size={20} />}
        title={t('companion.groups')}
        text={t('companion.groupsText')}
        action={t('companion.groupsAction')}
        run={simulation.syncGroups}
      />
      <ActionCard
        icon={<MailCheck size={20} />}
        title={t('companion.state')}
        text={t('companion.stateText')}
        action={t('companion.stateAction')}
        run={simulation.syncState}
      />
      <ActionCard
        icon={<BookUser size={20} />}
        title={t('companion.contacts')}
        text={t('companion.contactsText')}
        action={t('companion.contactsAction')}
        run={simulation.syncContacts}
      />
      <ActionCard
        icon={<Wifi size={20} />}
        title={t('companion.nearby')}
        text={t('companion.nearbyText')}
        action={t('companion.nearbyAction')}
        run={simulation.scanNearby}
      />
    </>
  );
}

/**
 * Days are a number for the simulation but a string for the segmented control, so they are
 * converted both ways: 30 becomes "30" and a chosen "90" becomes 90.
 */
function HistoryCard({ simulation }: { simulation: Simulation }) {
  const t = useT();
  const [days, setDays] = useState<number>(30);
  // Shown until the first progress report arrives, so the card starts at 0 of 150.
  const [progress, setProgress] = useState<SyncProgress>({ total: 150, synced: 0, percentage: 0, status: 'idle' });
  const [isBusy, setBusy] = useState(false);
  // A ref and not state, because the callback of a running sync must see the current value, not
  // the one from the render in which it started.
  const isOpen = useRef(true);
  useEffect(() => {
    // React's strict mode runs an effect, its cleanup and the effect again on mount. Without this
    // line the ref would stay false and all progress would be dropped.
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);

  async function run() {
    Haptics.medium();
    setBusy(true);
    // The copy gives React a new object each time. If the same object were passed again after a
    // change, React would see no difference and skip the render.
    await simulation.syncHistory(days, (next) => isOpen.current && setProgress({ ...next }));
    // The card may have gone while the sync ran. Then there is no state left to update, and a
    // success vibration would come out of nowhere.
    if (!isOpen.current) return;
    setBusy(false);
    Haptics.trigger('success');
  }

  // The percentage runs to 100 for the text, but the bar takes a fraction: 40 becomes 0.4.
  const { synced, total, percentage: percent, status } = progress;
  return (
    <section className={styles.card}>
      <h3>{t('companion.range')}</h3>
      <SegmentedControl
        label={t('companion.range')}
        options={SIMULATED_HISTORY_SYNC_OPTIONS_DAYS.map((n) => ({
          value: String(n),
          label: t('companion.days', { n }),
        }))}
        value={String(days)}
        onChange={(next) => setDays(Number(next))}
      />
      <p className={styles.figures}>
        <span>{t('companion.progress')}</span>
        <span>{t('companion.progressCount', { synced, total, percent })}</span>
      </p>
      <ProgressBar label={t('companion.progress')} value={percent / 100} />
      <Button
        variant="primary"
        wide
        icon={<RefreshCw size={18} aria-hidden="true" />}
        busy={isBusy && t('companion.syncing')}
        onClick={() => void run()}
      >
        {t(status === 'completed' ? 'companion.syncAgain' : 'companion.startSync')}
      </Button>
    </section>
  );
}

/**
 * The card calls run without its object, so a function given here must not depend on `this`.
 */
type ActionCardProps = {
  icon: ReactNode;
  title: string;
  text: string;
  action: string;
  /**
   * Called when the user presses the card's button. Simulates a sync, and returns whether it succeeded, and the text that the card shows
   * afterwards.
   */
  run(): Promise<{ isDone: boolean; text: string }>;
};

/**
 * The returned text is shown whether or not the sync succeeded. Success only adds the vibration.
 */
function ActionCard({ icon, title, text, action, run }: ActionCardProps) {
  const [result, setResult] = useState('');
  async function press() {
    Haptics.medium();
    const { isDone, text } = await run();
    setResult(text);
    if (isDone) Haptics.trigger('success');
  }
  return (
    <section className={styles.card}>
      <div className={styles.action}>
        <span className={styles.icon} aria-hidden="true">
          {icon}
        </span>
        <div>
          <h3>{title}</h3>
          <p>{text}</p>
        </div>
        <Button small onClick={() => void press()}>
          {action}
        </Button>
      </div>
      <p role="status" className={styles.result}>
        {result && (
          <>
            <Check size={16} aria-hidden="true" /> {result}
          </>
        )}
      </p>
    </section>
  );
}
