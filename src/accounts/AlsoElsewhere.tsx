import { useApp } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { Banner } from '../ui';

/**
 * A banner while the account is connected on several devices. Friends encrypt for the device that they heard from last, so a private
 * message or call reaches only one of them.
 */
export function AlsoElsewhere({ isInThread }: { isInThread: boolean }) {
  const t = useT();
  const n = useApp((state) => state.devicesOnline);
  return n > 1 && !isInThread ? <Banner>{t('network.twoSessions', { n })}</Banner> : null;
}
