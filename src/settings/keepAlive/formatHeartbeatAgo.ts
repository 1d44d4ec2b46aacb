import { translate } from '../../foundation/translate';

/** `now` is the time of the phone's own clock, which the background service uses, too. */
export function formatHeartbeatAgo(at: number | undefined, now = Date.now()): string {
  if (!at || at < 0) return translate('keepAlive.noHeartbeat');
  const seconds = Math.max(0, Math.floor((now - at) / 1_000));
  const minutes = Math.floor(seconds / 60);
  if (seconds < 60) return translate('keepAlive.secondsAgo', { n: seconds });
  if (minutes < 60) return translate('keepAlive.minutesAgo', { n: minutes });
  return translate('keepAlive.hoursAgo', { n: Math.floor(minutes / 60) });
}
