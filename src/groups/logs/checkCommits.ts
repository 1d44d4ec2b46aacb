/** Checks the signatures of the commits that the gateway sends. */
import { normalizeDid } from '../../foundation/did';
import type { GroupId } from '../../foundation/records';
import type { GroupCommit } from '../../gateway/wire';
import { newerVersionOf, parseCommit } from '../../protocol/groups/groupCommit';
import type { GroupDeps } from '../groupServices';
import type { ReadCommit } from './readOn';

/** After checking this many hexadecimal digits of a group's log, the app pauses, so that the page stays usable. */
const PAUSE_GROUP_LOG_CHECK_AFTER_HEX_DIGITS = 200_000;

export function createCommitCheck({ services, now }: Pick<GroupDeps, 'services' | 'now'>) {
  async function checkAtOnce(id: GroupId, commits: readonly GroupCommit[]): Promise<ReadCommit[]> {
    const { session } = services;
    if (!session) return [];
    const claims = commits.map(({ payload_hex }) => parseCommit(id, payload_hex));
    const signed = commits.map(({ sender_did = '' }, i) => {
      const { signed: text = '', proof } = claims[i] ?? {};
      return { text, sender: sender_did, identityKey: proof?.identityKey ?? '', signature: proof?.signature ?? '' };
    });
    const areTrue = await session.crypto.checkCommits(signed);
    return commits.map(({ seq, sender_did = '', taken_at, former_at, payload_hex }, i) => {
      const claim = areTrue[i] ? claims[i] : null;
      return {
        seq,
        by: { did: normalizeDid(sender_did), name: claim?.byName },
        at: taken_at ?? now(),
        change: claim?.change,
        number: claim?.proof.number,
        id: claim?.proof.id,
        // `top` identifies the commit. It contains the time at which the gateway accepted the commit, so it changes if the gateway loses
        // the commit and a member hands it in again.
        top: `${signed[i]!.signature || payload_hex.slice(0, 256)} ${taken_at ?? ''}`,
        formerAt: former_at,
        payload: payload_hex,
        needs: claims[i] ? undefined : newerVersionOf(payload_hex),
      };
    });
  }

  /** Checks a long list of commits in parts, so that the page does not freeze. Stops early if `isWanted` returns false. */
  return async (id: GroupId, commits: readonly GroupCommit[], isWanted: () => boolean): Promise<ReadCommit[]> => {
    const checked: ReadCommit[] = [];
    while (checked.length < commits.length && isWanted()) {
      let [end, digits] = [checked.length, 0];
      while (end < commits.length && digits < PAUSE_GROUP_LOG_CHECK_AFTER_HEX_DIGITS)
        digits += commits[end++]!.payload_hex.length;
      const some = await checkAtOnce(id, commits.slice(checked.length, end));
      if (!some.length) break;
      checked.push(...some);
    }
    return checked;
  };
}
