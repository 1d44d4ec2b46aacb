/** Looks for updates while somebody is signed in. `InstallCards` offers them to the user. */
import { loadInBackground } from '../foundation/bootReloadGuard';

export function lookForUpdates(): () => void {
  const ended = new AbortController();
  void loadInBackground(async () => {
    const { versionCheck } = await import('./versionCheck');
    if (!ended.signal.aborted) ended.signal.addEventListener('abort', versionCheck.start());
  });
  return () => ended.abort();
}
