import { useMemo } from 'react';
import { useApp } from '../../foundation/app';
import { buildInviteUrl } from '../../foundation/contactInput';
import { didShortCode } from '../../foundation/did';
import { displayNickname } from '../../foundation/displayNames';
import { resolvePublicOrigin } from '../../foundation/origin';

/** The user's name, handle and invite link, by which others can add them. */
export function useMyCard() {
  const did = useApp((state) => state.myIdentity?.did ?? '');
  const nickname = useApp((state) => state.myIdentity?.nickname ?? '');
  const quorId = useApp((state) => state.myQuorId);
  return useMemo(() => {
    const inviteUrl = buildInviteUrl(resolvePublicOrigin(), did, nickname, quorId);
    // Without a handle, others find the user by the short form of their DID.
    const code = quorId ? `@${quorId}` : didShortCode(did);
    return { did, name: displayNickname(nickname), quorId, code, inviteUrl };
  }, [did, nickname, quorId]);
}
