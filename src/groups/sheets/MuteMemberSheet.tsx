/*
 * Finds the member in the live group info and offers one row for each duration. Pressing a row
 * mutes the member and closes the sheet only if that succeeded, so the user can try again after a
 * failure. The sheet also closes by itself when the member is gone or the group's status is no
 * longer `open`.
 */
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import type { Did, GroupId } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { MUTE_DURATIONS_MS } from '../../protocol/groups/roles';
import { SettingsRow, useCloseLayer } from '../../ui';
import { GroupSheet, useChange } from './GroupSheet';
import { useCloseWhen } from './useCloseWhen';
import { useGroupInfo } from './useGroupInfo';

/**
 * The number is handed on as the duration of the mute. 0 stands for no end, and `!ms` in Choices
 * also uses it to mark that row as dangerous.
 */
const MUTE_DURATION_CHOICES: readonly [key: TextKey, ms: number][] = [
  ['group.mute1h', MUTE_DURATIONS_MS['1h']],
  ['group.mute24h', MUTE_DURATIONS_MS['24h']],
  ['group.mute7d', MUTE_DURATIONS_MS['7d']],
  ['group.muteForever', 0],
];

type Props = { groupId: GroupId; did: Did; onClose(): void };

/** Asks for how long a member may not write in the group. */
export function MuteMemberSheet({ groupId, did, onClose }: Props) {
  const t = useT();
  const info = useGroupInfo(groupId);
  const member = info?.status === 'open' && info.members.find((one) => one.did === did);
  // This hook has to stay above the early return, since React needs the same hooks in every
  // render.
  useCloseWhen(!member, onClose);
  if (!member) return null;
  return (
    <GroupSheet title={`${t('group.muteMemberTitle')}: ${member.name}`} flush onClose={onClose}>
      <Choices groupId={groupId} did={did} />
    </GroupSheet>
  );
}

function Choices({ groupId, did }: { groupId: GroupId; did: Did }) {
  const t = useT();
  const { groupActions } = useServices();
  const close = useCloseLayer();
  const [, mute] = useChange('groupErr.cannotMute');
  return MUTE_DURATION_CHOICES.map(([key, ms]) => (
    <SettingsRow
      key={key}
      title={t(key)}
      chevron={false}
      danger={!ms}
      onPress={() =>
        void mute(() => groupActions.handleMuteGroupMember(groupId, did, ms)).then((isDone) => isDone && close())
      }
    />
  ));
}
