/** What becomes of an update that was offered, step by step. It goes on while the card is somewhere else or nowhere. */
import { fetchNewBuild, loadAnew } from '../device/serviceWorker';
import { createStore } from '../foundation/app';
import { translate } from '../foundation/translate';
import { type ApkDownloadProgress, ApkUpdaterBridge, type createApkUpdater } from './apkUpdater';
import { buildName, type VersionRecord } from './versionRecord';

export type UpdateStep =
  | { phase: 'idle' | 'perm_nudge' | 'completed' }
  /** `share` of the build is here, from 0 to 1, where somebody has to wait for it. */
  | { phase: 'updating'; share?: number }
  | { phase: 'downloading'; progress: ApkDownloadProgress }
  | { phase: 'error'; text: string };

type Deps = {
  apk: ReturnType<typeof createApkUpdater>;
  /** False when it could not, and changed nothing. */
  fetchNewBuild(build: string, onShare: (share: number) => void): Promise<boolean>;
  reload(): void;
};

const IDLE: UpdateStep = { phase: 'idle' };
/** What is written is stored long before. */
const SAVE_MS = 2_000;

export function createUpdateSteps({ apk, fetchNewBuild, reload }: Deps) {
  const now = createStore<{ step: UpdateStep; record: VersionRecord | null }>({ step: IDLE, record: null });
  let stopListening = () => {};

  const start = (record: VersionRecord, step: UpdateStep) =>
    now.together(() => {
      now.set('record', record);
      now.set('step', step);
    });
  const goOn = (step: UpdateStep) => now.set('step', step);

  function download(record: VersionRecord): void {
    stopListening();
    start(record, { phase: 'downloading', progress: { percent: 0, bytesRead: 0, totalBytes: 0 } });
    stopListening = apk.startDownloadAndInstall(record.apkUrl, record.apkSha256, {
      onProgress: (progress) => goOn({ phase: 'downloading', progress }),
      onComplete: () => goOn({ phase: 'completed' }),
      onError: (text) => goOn({ phase: 'error', text: text || translate('update.downloadFailed') }),
    });
  }

  /** The builds that are here, or on their way. */
  const builds = new Map<string, Promise<boolean>>();
  /**
   * Fetches a build for a browser, which shows it when the page is loaded again. False when it could not be fetched.
   */
  function fetchBuild(record: VersionRecord): Promise<boolean> {
    const name = buildName(record);
    const known = builds.get(name);
    if (known) return known;
    const fetching = fetchNewBuild(record.build, (share) => {
      const { record, step } = now.get();
      if (record && buildName(record) === name && step.phase === 'updating') goOn({ phase: 'updating', share });
    });
    builds.set(name, fetching);
    void fetching.then((isHere) => isHere || builds.delete(name));
    return fetching;
  }

  return {
    subscribe: now.subscribe,
    fetchBuild,
    /** A newer build than the one that was begun with begins anew. */
    stepOf: (record: VersionRecord): UpdateStep => (now.get().record === record ? now.get().step : IDLE),

    /** In a browser. `mayLeave` asks the user where there is a reason to, and `save` stores what is not stored yet. */
    async applyUpdate(
      record: VersionRecord,
      mayLeave: () => Promise<boolean>,
      save: () => Promise<void>,
    ): Promise<void> {
      start(record, { phase: 'updating' });
      if (!(await fetchBuild(record))) return goOn({ phase: 'error', text: translate('update.failed') });
      if (!(await mayLeave())) return goOn(IDLE);
      await Promise.race([save().catch(() => undefined), new Promise((resolve) => setTimeout(resolve, SAVE_MS))]);
      reload();
    },

    /** On a phone, which may have to be asked for the right first. */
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

export const updateSteps = createUpdateSteps({ apk: ApkUpdaterBridge, fetchNewBuild, reload: loadAnew });
