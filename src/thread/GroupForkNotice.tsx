import { ShieldAlert } from 'lucide-react';
import { useState } from 'react';
import { useApp, useStore } from '../foundation/app';
import { normalizeDid } from '../foundation/did';
import { useT } from '../foundation/LocaleProvider';
import type { GroupId } from '../foundation/records';
import { removeDidEntry } from '../messaging/conversations';
import { Banner } from '../ui';
import styles from './ThreadBanners.module.css';

/** The devices in a group disagree about its history. Reading and writing go on meanwhile. */
export function GroupForkNotice({ did }: { did: GroupId }) {
  const t = useT();
  const store = useStore();
  const fork = useApp((state) => state.groupForks[normalizeDid(did)]);
  const [showsDetails, setShowsDetails] = useState(false);
  if (!fork) return null;
  return (
    <Banner
      wide
      tone="warning"
      icon={<ShieldAlert size={20} />}
      title={t('groupFork.title')}
      action={{
        label: t(showsDetails ? 'groupFork.hideDetails' : 'groupFork.showDetails'),
        onPress: () => setShowsDetails(!showsDetails),
      }}
      onClose={() => store.set('groupForks', (forks) => removeDidEntry(forks, did))}
    >
      {t('groupFork.body')}
      {showsDetails && (
        <span className={styles.details}>
          State: Consensus Fork Shield
          <br />
          Term: {fork.term} | Seq: {fork.seqNum}
        </span>
      )}
    </Banner>
  );
}
