/*
 * Renders the card for one version record and turns its buttons into calls on `updateSteps`. The
 * current step is read from that shared store and not kept in the card, so a card that is mounted
 * again picks up a running update. Both platforms share the head of the card; below it,
 * `InBrowser` reloads the page with a new build, while `OnPhone` chooses its text and buttons by
 * the phase of a package download.
 */
import { CircleAlert, CircleCheck, Download, RefreshCw, Settings, X } from 'lucide-react';
import { type ReactNode, useSyncExternalStore } from 'react';
import { type HapticKind, Haptics } from '../device/haptics';
import { isNativeShell } from '../device/nativeBridge';
import { useServices } from '../foundation/app';
import { useLocale } from '../foundation/LocaleProvider';
import { Button, IconButton, ProgressBar, Tag } from '../ui';
import styles from './Card.module.css';
import { type UpdateStep, updateSteps } from './updateSteps';
import { versionCheck } from './versionCheck';
import type { VersionRecord } from './versionRecord';

/**
 * The `Record` type makes the compiler demand an icon for a phase that is added to `UpdateStep`.
 */
const icons: Record<UpdateStep['phase'], ReactNode> = {
  idle: <Download size={22} />,
  updating: <Download size={22} />,
  downloading: <Download size={22} />,
  perm_nudge: <Settings size={22} />,
  completed: <CircleCheck size={22} />,
  error: <CircleAlert size={22} />,
};

/** A card that offers a new version of the app and installs it. */
export function UpdatePrompt({ record }: { record: VersionRecord }) {
  const { t, locale } = useLocale();
  // `stepOf` compares records by identity, so an equal copy of the record would read as idle. It
  // returns the stored step or one shared idle object, which gives React the same snapshot until
  // the step changes.
  const step = useSyncExternalStore(updateSteps.subscribe, () => updateSteps.stepOf(record));
  const note = locale === 'zh' ? record.releaseNote : record.releaseNoteEn;

  // `forget` detaches the callbacks of a phone download and clears the record, so late events
  // can't move the step of a card that the user has closed.
  function close() {
    Haptics.light();
    updateSteps.forget();
    versionCheck.dismissUpdate(record);
  }

  return (
    <section role="dialog" aria-label={t('update.label')} className={styles.card}>
      <div className={styles.head}>
        <span className={styles.icon} data-phase={step.phase}>
          {icons[step.phase]}
        </span>
        <div className={styles.text}>
          <h2>
            {t('update.available')} <Tag>{record.version}</Tag>
          </h2>
          <p className={styles.line}>{note || t('update.readyToReload')}</p>
        </div>
        <IconButton label={t('common.close')} onClick={close}>
          <X size={20} />
        </IconButton>
      </div>
      {isNativeShell() ? <OnPhone record={record} step={step} /> : <InBrowser record={record} step={step} />}
    </section>
  );
}

type Props = { record: VersionRecord; step: UpdateStep };

/**
 * The keys are the values that `unfinished.what()` returns. `as const` keeps the texts' names as
 * literal types instead of plain strings.
 */
const TRANSLATION_KEYS_OF_WARNINGS_BEFORE_APP_UPDATE = {
  call: 'update.duringCall',
  voice: 'update.duringVoice',
  drawing: 'update.duringDrawing',
  file: 'update.duringFile',
  sheet: 'update.duringSheet',
} as const;

function InBrowser({ record, step }: Props) {
  const { t } = useLocale();
  const { stateSaver, overlays, unfinished } = useServices();
  // `applyUpdate` calls this after the build has arrived, so the warning comes just before the
  // reload and reflects what is unfinished then. Returning false sets the step back to idle.
  async function mayLeave() {
    const what = unfinished.what();
    if (
      what &&
      !(await overlays.confirm({
        title: t(TRANSLATION_KEYS_OF_WARNINGS_BEFORE_APP_UPDATE[what]),
        confirmLabel: t('update.action'),
      }))
    )
      return false;
    // Reached when nothing is unfinished or when the user has confirmed, never after a refusal.
    unfinished.giveUp();
    return true;
  }
  function update() {
    Haptics.trigger('success');
    void updateSteps.applyUpdate(record, mayLeave, stateSaver.save);
  }
  return (
    <>
      {step.phase === 'error' && <p role="alert">{step.text}</p>}
      <Button
        variant="primary"
        wide
        icon={<RefreshCw size={18} />}
        busy={step.phase === 'updating' && t('update.updating')}
        onClick={update}
      >
        {t('update.action')}
      </Button>
      {step.phase === 'updating' && step.share !== undefined && (
        <ProgressBar value={step.share} label={t('update.updating')} />
      )}
    </>
  );
}

/**
 * The helper `button` passes the record to the chosen action, so the functions of `updateSteps`
 * can be handed over as they are. They work without `this`.
 */
function OnPhone({ record, step }: Props) {
  const { t } = useLocale();
  const button = (
    label: string,
    act: (record: VersionRecord) => unknown,
    isLikely = false,
    feel: HapticKind = 'light',
  ) => (
    <Button
      variant={isLikely ? 'primary' : 'plain'}
      onClick={() => {
        Haptics.trigger(feel);
        act(record);
      }}
    >
      {label}
    </Button>
  );
  switch (step.phase) {
    case 'downloading':
      return <Progress {...step.progress} />;
    // Both buttons start the download. The likely one opens the system settings first, and the
    // permission isn't checked again afterwards.
    case 'perm_nudge':
      return (
        <>
          <p>{t('update.needPermission')}</p>
          <div className={styles.actions}>
            {button(t('update.download'), updateSteps.download)}
            {button(t('update.openSettings'), updateSteps.grantAndDownload, true)}
          </div>
        </>
      );
    case 'completed':
      return (
        <>
          <p role="status">{t('update.ready')}</p>
          <div className={styles.actions}>{button(t('update.reinstall'), updateSteps.reinstall)}</div>
        </>
      );
    case 'error':
      return (
        <>
          <p role="alert">{step.text || t('update.trouble')}</p>
          <div className={styles.actions}>
            {button(t('update.browserDownload'), updateSteps.downloadInBrowser)}
            {button(t('update.retryDownload'), updateSteps.download, true)}
          </div>
        </>
      );
    // Idle ends here. So would `updating`, but that phase is set by `applyUpdate`, which only the
    // browser card calls.
    default:
      return <div className={styles.actions}>{button(t('update.native'), updateSteps.updateInApp, true)}</div>;
  }
}

/**
 * Divides by 1024 × 1024, so 5,242,880 bytes become "5.0MB".
 */
const megabytes = (bytes: number) => `${(bytes / 1_048_576).toFixed(1)}MB`;

/**
 * `percent` runs to 100 while `ProgressBar` takes a share up to 1, so 40 becomes 0.4. A download
 * starts with a total of 0 bytes, and the line with sizes stays away until an event brings a real
 * total.
 */
function Progress({ percent, bytesRead, totalBytes }: Extract<UpdateStep, { phase: 'downloading' }>['progress']) {
  const { t } = useLocale();
  return (
    <div className={styles.progress}>
      <p>
        <span>{t('update.downloading')}</span> <strong>{Math.round(percent)}%</strong>
      </p>
      <ProgressBar value={percent / 100} label={t('update.downloading')} />
      {totalBytes > 0 && (
        <p>
          {megabytes(bytesRead)} / {megabytes(totalBytes)}
        </p>
      )}
    </div>
  );
}
