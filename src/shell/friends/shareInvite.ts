/** Hands the invite link to the phone's or browser's share sheet, or to the clipboard where there is none. */
import { copyText } from '../../device/copyText';
import { nativeBridge } from '../../device/nativeBridge';
import { translate } from '../../foundation/translate';
import type { MyCard } from './useMyCard';

export async function shareInvite({ quorId, inviteUrl }: MyCard): Promise<'shared' | 'copied'> {
  const invitation = {
    title: translate('addFriend.shareTitle'),
    text: translate('addFriend.shareText', { code: quorId }),
    url: inviteUrl,
  };
  try {
    if (nativeBridge.isNative()) await nativeBridge.call('Share', 'share', invitation);
    else await navigator.share(invitation);
    return 'shared';
  } catch {
    // Without a share sheet, or when it was dismissed, the link is at least ready to be pasted.
    await copyText(`${invitation.text}\n${inviteUrl}`);
    return 'copied';
  }
}
