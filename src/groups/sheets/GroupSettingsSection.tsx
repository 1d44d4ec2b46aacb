/*
 * Offers the settings of a group: its security sheet, its gallery, the switches for pinning and
 * muting, and the way to leave or dissolve it. The status decides whether the switches and the way
 * out appear, and the role decides which of them. Pinning and muting the chat act on the group's
 * contact entry, while muting all members is a change of the group itself and is tracked with
 * useChange.
 */
import { Images, LogOut, MicOff, ShieldCheck, Trash2 } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { canDissolveGroup, canMuteAll } from '../../protocol/groups/roles';
import { SettingsRow, useCloseLayer } from '../../ui';
import styles from './GroupSettingsSection.module.css';
import { useChange } from './GroupSheet';
import type { GroupInfo } from './useGroupInfo';

export function GroupSettingsSection({ info }: { info: GroupInfo }) {
  const t = useT();
  const store = useStore();
  const { groupId, isMutedAll, role, status } = info;
  // A member whose group is 'outdated' can still use the switches and leave.
  const isMember = status === 'open' || status === 'outdated';
  // Returns a handler, so open('gallery') can be passed directly as onPress. Nothing is closed
  // first, unlike in WayOut.
  const open = (name: 'groupSecurity' | 'gallery') => () => {
    Haptics.light();
    // The gallery is addressed by did, and a group's id is passed as one. The branches are
    // separate because the two sheets take different properties.
    if (name === 'gallery') openSheet(store, name, { did: groupId });
    else openSheet(store, name, { groupId });
  };
  return (
    <div className={styles.section}>
      <SettingsRow
        icon={<ShieldCheck size={20} />}
        title={t('groupSecurity.entryTitle')}
        text={t('groupSecurity.entrySubtitle')}
        onPress={open('groupSecurity')}
      />
      <SettingsRow icon={<Images size={20} />} title={t('media.galleryTitle')} onPress={open('gallery')} />
      {isMember && <Switches info={info} />}
      {isMutedAll && role !== 'owner' && (
        <p className={styles.muted}>
          <MicOff size={16} aria-hidden="true" /> {t('group.muteAllActiveToast')}
        </p>
      )}
      {isMember && <WayOut info={info} />}
    </div>
  );
}

/** Switches for the group's settings. They show the present values, so a switch only moves once the change was made. */
function Switches({ info: { groupId, contact, role, isMutedAll } }: { info: GroupInfo }) {
  const t = useT();
  const { conversationActions, groupActions } = useServices();
  // Only the switch for muting all members uses this. It is disabled while its request runs, and a
  // failure is shown at the top of the sheet.
  const [isBusy, change] = useChange('group.muteAllFail');
  // Wraps an action into a handler that first gives tap feedback. The switches ignore the new
  // value they are handed: pinning and muting toggle the stored state, and muting all sends the
  // opposite of isMutedAll.
  const withTap = (action: () => void) => () => {
    Haptics.light();
    action();
  };
  return (
    <>
      <SettingsRow
        title={t('group.pinChat')}
        toggle={{
          checked: contact.pinned === true,
          onChange: withTap(() => conversationActions.togglePinContact(groupId)),
        }}
      />
      <SettingsRow
        title={t('group.muteChat')}
        toggle={{
          checked: contact.muted === true,
          onChange: withTap(() => conversationActions.toggleMuteContact(groupId)),
        }}
      />
      {canMuteAll(role) && (
        <SettingsRow
          title={t('group.muteAllMembers')}
          text={t('group.muteAllMembersHint')}
          toggle={{
            checked: isMutedAll,
            disabled: isBusy,
            onChange: withTap(() => void change(() => groupActions.handleToggleGroupMuteAll(groupId, !isMutedAll))),
          }}
        />
      )}
    </>
  );
}

/** Leaves or dissolves the group, after the user has confirmed. */
function WayOut({ info: { groupId, role } }: { info: GroupInfo }) {
  const t = useT();
  const { groupActions, toast } = useServices();
  const close = useCloseLayer();
  // The role picks one of the two ways: whoever may dissolve the group is offered that in place of
  // leaving. The parameter doubles as the name of the method called on groupActions.
  const leave = (way: 'leaveGroup' | 'dissolveGroup') => () => {
    Haptics.warning();
    // The sheet closes without waiting for the result.
    close();
    // A failure is shown as a toast, because the sheet that could have displayed it has already
    // been told to close.
    groupActions[way](groupId).catch((error) => toast(errorMessageFor(error, 'groupErr.groupMissing')));
  };
  return (
    <>
      <h3 className={styles.title}>{t('group.dangerZone')}</h3>
      {canDissolveGroup(role) ? (
        <SettingsRow
          icon={<Trash2 size={20} />}
          title={t('group.dissolveGroup')}
          danger
          onPress={leave('dissolveGroup')}
        />
      ) : (
        <SettingsRow icon={<LogOut size={20} />} title={t('group.leaveGroup')} danger onPress={leave('leaveGroup')} />
      )}
    </>
  );
}
