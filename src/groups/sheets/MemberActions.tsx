/*
 * Renders the buttons for one member and runs each change through its own useChange pair, so a
 * running action marks only its own button as busy. Changing admins, unmuting and a plain removal
 * call groupActions directly, while muting, and removing somebody who had added others, continue
 * in a further sheet that is opened through the store. The user's role is checked here only for
 * the admin and transfer buttons. The mute and remove buttons appear whenever this is rendered, so
 * the parent must render it only for members whom the user may manage.
 */
import { Crown, Mic, MicOff, ShieldMinus, ShieldPlus, UserMinus } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import { withoutDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { canSetAdmins, canTransferOwnership } from '../../protocol/groups/roles';
import { Button } from '../../ui';
import { useChange } from './GroupSheet';
import styles from './MemberActions.module.css';
import type { GroupMember, OpenGroup } from './useGroupInfo';

type Props = { id: string; info: OpenGroup; member: GroupMember };

/** Scroll to the buttons when they open, because those of the last member in the list would be outside of the visible part. */
const bringIntoSight = (actions: HTMLElement | null) => actions?.scrollIntoView({ block: 'nearest' });

/** Buttons for what the user may do to a member, below that member's row. */
export function MemberActions({ id, info, member }: Props) {
  const t = useT();
  const { groupId, role, group, name: groupName } = info;
  const { did, name, isMuted } = member;
  const store = useStore();
  const { groupActions, groupLogs, overlays } = useServices();
  const isAdmin = member.role === 'admin';
  const [isAppointing, appoint] = useChange('groupErr.notOwner');
  const [isMuting, mute] = useChange('groupErr.cannotMute');
  const [isHandingOver, handOver] = useChange('group.transferFail');
  const [isRemoving, remove] = useChange('groupErr.notAdmin');

  async function transfer() {
    const text = t('group.transferConfirm', { name });
    // If the user declines, nothing is called and the busy state is never set, because handOver
    // starts only after the answer.
    if (await overlays.confirm({ title: groupName, text, confirmLabel: t('group.transferOwner') }))
      await handOver(() => groupActions.handleTransferOwnership(groupId, did), 'warning');
  }

  return (
    <div ref={bringIntoSight} id={id} className={styles.actions}>
      {canSetAdmins(role) && (
        <Button
          small
          icon={isAdmin ? <ShieldMinus size={16} /> : <ShieldPlus size={16} />}
          busy={isAppointing && '…'}
          onClick={() => {
            // The action takes the whole new list of admins, not a single change. With the admins
            // [A, B], pressing the button of B sends [A], and pressing that of C sends [A, B, C].
            // Taking `did` out first keeps it from being listed twice.
            const others = withoutDid(group.admins, did);
            void appoint(() => groupActions.handleSetGroupAdmins(groupId, isAdmin ? others : [...others, did]));
          }}
        >
          {t(isAdmin ? 'group.removeAdmin' : 'group.setAdmin')}
        </Button>
      )}
      <Button
        small
        icon={isMuted ? <Mic size={16} /> : <MicOff size={16} />}
        busy={isMuting && '…'}
        onClick={() => {
          // The duration -1 lifts a mute. That needs no further question, so it runs here and
          // returns before the sheet opens. Muting needs a duration, which the sheet asks for.
          if (isMuted) return void mute(() => groupActions.handleMuteGroupMember(groupId, did, -1));
          Haptics.light();
          openSheet(store, 'muteMember', { groupId, did });
        }}
      >
        {t(isMuted ? 'group.unmuteMember' : 'group.muteMember')}
      </Button>
      {canTransferOwnership(role) && (
        <Button small icon={<Crown size={16} />} busy={isHandingOver && '…'} onClick={() => void transfer()}>
          {t('group.transferOwner')}
        </Button>
      )}
      <Button
        small
        className={styles.remove}
        icon={<UserMinus size={16} />}
        busy={isRemoving && '…'}
        onClick={() => {
          Haptics.warning();
          // The extra sheet is opened only if this member had added somebody, because only then is
          // there anyone else to pick.
          if (groupLogs.addedBy(groupId, did).length) openSheet(store, 'removeMember', { groupId, did });
          else void remove(() => groupActions.handleKickMember(groupId, did, name));
        }}
      >
        {t('group.kickAria', { name })}
      </Button>
    </div>
  );
}
