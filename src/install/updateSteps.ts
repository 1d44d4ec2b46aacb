/** The progress of an update that the user has accepted. It goes on while the card that shows it is not on the screen. */
import { fetchNewBuild, reloadWithNewBuild } from '../device/serviceWorker';
import { createStore } from '../foundation/app';
import { translate } from '../foundation/translate';
import { type ApkDownloadProgress, ApkUpdaterBridge, type createApkUpdater } from './apkUpdater';
import { buildName, type VersionRecord } from './versionRecord';

export type UpdateStep =
  | { phase: 'idle' | 'perm_nudge' | 'completed' }
  /** A browser is downloading the new version. `share` says how much has arrived, from 0 to 1. */
  | { phase: 'updating'; share?: number }
  | { phase: 'downloading'; progress: ApkDownloadProgress }
  | { phase: 'error'; text: string };

type Deps = {
  apk: ReturnType<typeof createApkUpdater>;
  /** Downloads a build. If that fails, resolves with false, and the former build stays. */
  fetchNewBuild(build: string, onShare: (share: number) => void): Promise<boolean>;
  reload(): void;
};

const IDLE: UpdateStep = { phase: 'idle' };
/** How long an update waits for unsaved data to be stored. Usually everything is stored long before. */
const MAX_APP_UPDATE_DELAY_TO_SAVE_DATA_MS = 2_000;

export function createUpdateSteps({ apk, fetchNewBuild, reload }: Deps) {
  const now = createStore<{ step: UpdateStep; record: VersionRecord | null }>({ step: IDLE, record: null });
  let stopListening = () => {};

  const start = (record: VersionRecord, step: UpdateStep) =>
    now.together(() => {
      now.set('record', record);
      now.set('step', step);
    });
  const setStep = (step: UpdateStep) => now.set('step', step);

  function download(record: VersionRecord): void {
    stopListening();
    start(record, { phase: 'downloading', progress: { percent: 0, bytesRead: 0, totalBytes: 0 } });
    stopListening = apk.startDownloadAndInstall(record.apkUrl, record.apkSha256, {
      onProgress: (progress) => setStep({ phase: 'downloading', progress }),
      onComplete: () => setStep({ phase: 'completed' }),
      onError: (text) => setStep({ phase: 'error', text: text || translate('update.downloadFailed') }),
    });
  }

  /** The downloads of new versions of the app, running or finished, by the name of the build. */
  const builds = new Map<string, Promise<boolean>>();
  /** Downloads a build in a browser, which uses it when the page is loaded again. Resolves with false if that failed. */
  function fetchBuild(record: VersionRecord): Promise<boolean> {
    const name = buildName(record);
    const known = builds.get(name);
    if (known) return known;
    const fetching = fetchNewBuild(record.build, (share) => {
      const { record, step } = now.get();
      if (record && buildName(record) === name && step.phase === 'updating') setStep({ phase: 'updating', share });
    });
    builds.set(name, fetching);
    void fetching.then((isHere) => isHere || builds.delete(name));
    return fetching;
  }

  return {
    subscribe: now.subscribe,
    fetchBuild,
    /** The progress of the update to the given version. Idle if the app is not installing that version. */
    stepOf: (record: VersionRecord): UpdateStep => (now.get().record === record ? now.get().step : IDLE),

    /**
     * Updates the app in a browser. `save` stores unsaved data. `mayLeave` resolves with false if the user refuses to reload the page
     * because something is unfinished.
     */
    async applyUpdate(
      record: VersionRecord,
      mayLeave: () => Promise<boolean>,
      save: () => Promise<void>,
    ): Promise<void> {
      start(record, { phase: 'updating' });
      if (!(await fetchBuild(record))) return setStep({ phase: 'error', text: translate('update.failed') });
      if (!(await mayLeave())) return setStep(IDLE);
      await Promise.race([
        save().catch(() => undefined),
        new Promise((resolve) => setTimeout(resolve, MAX_APP_UPDATE_DELAY_TO_SAVE_DATA_MS)),
      ]);
      reload();
    },

    /** Updates the app on a phone. The user may have to allow the app to install packages first. */
    async updateInApp(record: VersionRecord): Promise<void> {
      if (await apk.canInstallUnknownApps()) download(record);
      else start(record, { phase: 'perm_nudge' });
    },
    download,
    async grantAndDownload(record: VersionRecord): Promise<void> {
      await apk.openInstallPermissionSettings();
      download(record);
    },
    reinstall: apk.installDownloadedApk,
    downloadInBrowser: ({ apkUrl }: VersionRecord) => apk.openBrowserDownload(apkUrl),

    forget(): void {
      stopListening();
      now.set('record', null);
    },
  };
}

export const updateSteps = createUpdateSteps({ apk: ApkUpdaterBridge, fetchNewBuild, reload: reloadWithNewBuild });
