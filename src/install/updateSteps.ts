/** What becomes of an update that was offered, step by step. It goes on while the card is somewhere else or nowhere. */
import { fetchNewBuild } from '../device/serviceWorker';
import { createStore } from '../foundation/app';
import { translate } from '../foundation/translate';
import { type ApkDownloadProgress, ApkUpdaterBridge, type createApkUpdater } from './apkUpdater';
import type { VersionRecord } from './versionRecord';

export type UpdateStep =
  | { phase: 'idle' | 'updating' | 'perm_nudge' | 'completed' }
  | { phase: 'downloading'; progress: ApkDownloadProgress }
  | { phase: 'error'; text: string };

type Deps = {
  apk: ReturnType<typeof createApkUpdater>;
  /** False when it could not, and changed nothing. */
  fetchNewBuild(build: string): Promise<boolean>;
  reload(): void;
};

const IDLE: UpdateStep = { phase: 'idle' };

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

  return {
    subscribe: now.subscribe,
    /** A newer build than the one that was begun with begins anew. */
    stepOf: (record: VersionRecord): UpdateStep => (now.get().record === record ? now.get().step : IDLE),

    /** In a browser. `save` stores what is not stored yet. */
    async applyUpdate(record: VersionRecord, save: () => Promise<void>): Promise<void> {
      start(record, { phase: 'updating' });
      if (!(await fetchNewBuild(record.build))) return goOn({ phase: 'error', text: translate('update.failed') });
      await save().catch(() => undefined);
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

/** Under an address that no cache knows. */
function reloadAnew(): void {
  const url = new URL(location.href);
  url.searchParams.set('_hv_upd', String(Date.now()));
  location.replace(url);
}

export const updateSteps = createUpdateSteps({ apk: ApkUpdaterBridge, fetchNewBuild, reload: reloadAnew });
