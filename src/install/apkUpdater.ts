/** Updates the app on Android: downloads a package, checks it, and asks the system to install it. */
import { type NativeBridge, nativeBridge } from '../device/nativeBridge';
import { translate } from '../foundation/translate';

export type ApkDownloadProgress = { percent: number; bytesRead: number; totalBytes: number };

export interface ApkUpdaterPlugin {
  canInstallUnknownApps(): Promise<{ canInstall: boolean }>;
  openInstallPermissionSettings(): Promise<void>;
  /** Downloads a package, and installs it only if it has this SHA-256 hash. Events report the progress. */
  downloadAndInstall(download: { url: string; expectedSha256: string }): Promise<void>;
  installDownloadedApk(): Promise<void>;
  openBrowserDownload(download: { url: string }): Promise<void>;
}
declare module '../device/nativeBridge' {
  interface NativePlugins {
    ApkUpdater: ApkUpdaterPlugin;
  }
}

export type DownloadCallbacks = {
  onProgress(progress: ApkDownloadProgress): void;
  onComplete(): void;
  onError(text: string): void;
};

const isSecure = (url: string) => /^https:\/\//i.test(url);
const openPage = (url: string) => void window.open(url, '_blank', 'noopener,noreferrer');

export function createApkUpdater(native: NativeBridge, openInBrowser = openPage) {
  const warn = (operation: string) => (error: unknown) => console.error(`[ApkUpdater] ${operation} error`, error);

  return {
    isSupported: native.isNative,
    canInstallUnknownApps: (): Promise<boolean> =>
      native.call('ApkUpdater', 'canInstallUnknownApps').then(
        ({ canInstall }) => canInstall,
        () => false,
      ),
    openInstallPermissionSettings: (): Promise<void> =>
      native.call('ApkUpdater', 'openInstallPermissionSettings').catch(warn('openInstallPermissionSettings')),
    /** Installs the last downloaded package, without downloading it again. */
    installDownloadedApk: (): Promise<void> =>
      native.call('ApkUpdater', 'installDownloadedApk').catch(warn('installDownloadedApk')),

    /**
     * Downloads and installs a package. Refuses packages without a valid hash or without an https address. Returns a function after which
     * none of the callbacks is called any more.
     */
    startDownloadAndInstall(
      url: string,
      sha256: string,
      { onProgress, onComplete, onError }: DownloadCallbacks,
    ): () => void {
      const expectedSha256 = sha256.trim().toLowerCase();
      const hasDigest = /^[0-9a-f]{64}$/.test(expectedSha256);
      if (!hasDigest || !isSecure(url)) {
        onError(translate(hasDigest ? 'update.startFailed' : 'update.digestInvalid'));
        return () => {};
      }
      let isStopped = false;
      const undo = [
        native.listen<ApkDownloadProgress>('ApkUpdater', 'downloadProgress', onProgress),
        native.listen('ApkUpdater', 'downloadComplete', onComplete),
        native.listen<{ error: string }>('ApkUpdater', 'downloadError', ({ error }) => onError(error)),
      ];
      native.call('ApkUpdater', 'downloadAndInstall', { url, expectedSha256 }).catch((error) => {
        console.error('[ApkUpdater] downloadAndInstall start failed', error);
        if (!isStopped) onError(error?.message || translate('update.startFailed'));
      });
      return () => {
        isStopped = true;
        for (const stop of undo) stop();
      };
    },

    /** Downloads the package in the browser, for phones on which the app cannot install it. */
    async openBrowserDownload(url: string): Promise<void> {
      if (!isSecure(url)) return;
      await native.call('ApkUpdater', 'openBrowserDownload', { url }).catch(() => openInBrowser(url));
    },
  };
}

export const ApkUpdaterBridge = createApkUpdater(nativeBridge);
