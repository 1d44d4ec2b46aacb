import { useMemo } from 'react';
import { useApp, useServices } from '../../foundation/app';
import { buildInviteUrl } from '../../foundation/contactInput';
import { displayNickname } from '../../foundation/displayNames';
import { resolvePublicOrigin } from '../../foundation/origin';
import { ownQuorId } from '../ownQuorId';

/** What the user gives to others, so that they can write. */
export function useMyCard() {
  const services = useServices();
  const did = useApp((state) => state.myIdentity?.did ?? '');
  const nickname = useApp((state) => state.myIdentity?.nickname ?? '');
  const avatarEmoji = useApp((state) => state.myAvatar);
  return useMemo(() => {
    const quorId = ownQuorId(services, did);
    const inviteUrl = buildInviteUrl(resolvePublicOrigin(), did, nickname, quorId);
    return { did, name: displayNickname(nickname), avatarEmoji, quorId, inviteUrl };
  }, [services, did, nickname, avatarEmoji]);
}

export type MyCard = ReturnType<typeof useMyCard>;
