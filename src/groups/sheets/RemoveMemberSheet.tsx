import { useState } from 'react';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import type { Did, GroupId } from '../../foundation/records';
import { Button, useCloseLayer } from '../../ui';
import { Candidates, MAX_PEOPLE_LISTED_WITHOUT_SEARCH_FIELD } from './Candidates';
import styles from './GroupMemberPicker.module.css';
import { GroupSheet, useChange } from './GroupSheet';
import { useCloseWhen } from './useCloseWhen';
import { type GroupMember, useGroupInfo } from './useGroupInfo';

type Props = { groupId: GroupId; did: Did; onClose(): void };

/**
 * Asks the user to confirm the removal of a member. The user can also pick people whom that member had added, because these may be second
 * accounts of the same person. At first nobody is picked, because the member's app may have let in honest people who came by the invite
 * link.
 */
export function RemoveMemberSheet({ groupId, did, onClose }: Props) {
  const t = useT();
  const { groupLogs } = useServices();
  const info = useGroupInfo(groupId);
  const member = info?.status === 'open' && info.members.find((one) => one.did === did);
  const [picked, setPicked] = useState<readonly Did[]>([]);
  useCloseWhen(!member, onClose);
  if (!member) return null;
  const theirs = new Set(groupLogs.addedBy(groupId, did));
  const candidates = info.members.flatMap((one) => (theirs.has(one.did) ? one.contact : []));
  return (
    <GroupSheet
      title={t('group.kickAria', { name: member.name })}
      tall={candidates.length > MAX_PEOPLE_LISTED_WITHOUT_SEARCH_FIELD}
      flush
      footer={<RemoveButton groupId={groupId} member={member} picked={picked} />}
      onClose={onClose}
    >
      <p className={styles.intro}>{t('confirm.kickMember', { name: member.name }) + t('confirm.staysOut')}</p>
      {candidates.length > 0 && (
        <>
          <p className={styles.intro}>{t('group.broughtIn', { name: member.name })}</p>
          <Candidates candidates={candidates} picked={picked} onChange={setPicked} />
        </>
      )}
    </GroupSheet>
  );
}

function RemoveButton({ groupId, member, picked }: { groupId: GroupId; member: GroupMember; picked: readonly Did[] }) {
  const t = useT();
  const { groupActions } = useServices();
  const close = useCloseLayer();
  const [isBusy, remove] = useChange('groupErr.notAdmin');
  const { did, name } = member;
  return (
    <Button
      variant="danger"
      busy={isBusy && '…'}
      onClick={() =>
        void remove(() => groupActions.handleKickMember(groupId, did, name, picked), 'warning').then(
          (isDone) => isDone && close(),
        )
      }
    >
      {t('group.kickAria', { name })}
    </Button>
  );
}
