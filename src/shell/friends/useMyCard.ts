import { useMemo } from 'react';
import { useApp } from '../../foundation/app';
import { buildInviteUrl } from '../../foundation/contactInput';
import { didShortCode } from '../../foundation/did';
import { displayNickname } from '../../foundation/displayNames';
import { resolvePublicOrigin } from '../../foundation/origin';

/** What the user gives to others, so that they can write. */
export function useMyCard() {
  const did = useApp((state) => state.myIdentity?.did ?? '');
  const nickname = useApp((state) => state.myIdentity?.nickname ?? '');
  const quorId = useApp((state) => state.myQuorId);
  return useMemo(() => {
    const inviteUrl = buildInviteUrl(resolvePublicOrigin(), did, nickname, quorId);
    // Without a handle they are found by their number.
    const code = quorId ? `@${quorId}` : didShortCode(did);
    return { did, name: displayNickname(nickname), quorId, code, inviteUrl };
  }, [did, nickname, quorId]);
}
