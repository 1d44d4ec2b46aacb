import { useApp } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { Banner } from '../ui';

/**
 * Shows for as long as the account is connected on several devices: each message of a group reaches only one of them.
 */
export function AlsoElsewhere({ isInThread }: { isInThread: boolean }) {
  const t = useT();
  const n = useApp((state) => state.devicesOnline);
  return n > 1 && !isInThread ? <Banner>{t('network.twoSessions', { n })}</Banner> : null;
}
