import { useApp } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { Banner } from '../ui';

/**
 * Shows on each device for as long as the account is connected on several: private messages and calls reach only one of them, because
 * friends encrypt for the device that they heard last.
 */
export function AlsoElsewhere({ isInThread }: { isInThread: boolean }) {
  const t = useT();
  const n = useApp((state) => state.devicesOnline);
  return n > 1 && !isInThread ? <Banner>{t('network.twoSessions', { n })}</Banner> : null;
}
