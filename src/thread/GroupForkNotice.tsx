import { ShieldAlert } from 'lucide-react';
import { useApp, useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import type { GroupId } from '../foundation/records';
import { findGroup } from '../messaging/contactList';
import { Banner } from '../ui';

/** Warns that the gateway has shown this device two different histories of the same group. The group can still be used. */
export function GroupForkNotice({ did }: { did: GroupId }) {
  const t = useT();
  const { groupLogs } = useServices();
  const split = useApp((state) => findGroup(state.groups, did)?.split);
  if (!split) return null;
  const { missing, held, lost, strange } = split;
  return (
    <Banner
      wide
      tone="warning"
      icon={<ShieldAlert size={20} />}
      title={t('groupFork.title')}
      onClose={() => void groupLogs.dismissSplitNotice(did)}
    >
      {[
        missing && t('groupFork.missing', { n: missing }),
        held && t('groupFork.held', { n: held }),
        lost && t('groupFork.lost', { n: lost }),
        strange && t('groupFork.strange', { n: strange }),
      ]
        .filter(Boolean)
        .join(' ')}
    </Banner>
  );
}
