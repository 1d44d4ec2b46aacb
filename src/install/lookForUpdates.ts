/** Looks for newer builds for as long as somebody is signed in. Home's cards offer them. */
import { withoutReload } from '../foundation/bootReloadGuard';

export function lookForUpdates(): () => void {
  const ended = new AbortController();
  void withoutReload(async () => {
    const { versionCheck } = await import('./versionCheck');
    if (!ended.signal.aborted) ended.signal.addEventListener('abort', versionCheck.start());
  });
  return () => ended.abort();
}
