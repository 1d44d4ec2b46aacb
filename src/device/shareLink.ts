/** Hands a link to the phone's or browser's share sheet, or to the clipboard where there is none. */
import { copyText } from './copyText';
import { nativeBridge } from './nativeBridge';

export type SharedLink = { title: string; text: string; url: string };

export async function shareLink(link: SharedLink): Promise<'shared' | 'copied'> {
  try {
    if (nativeBridge.isNative()) await nativeBridge.call('Share', 'share', link);
    else await navigator.share(link);
    return 'shared';
  } catch {
    // Without a share sheet, or when it was dismissed, the link is at least ready to be pasted.
    await copyText(`${link.text}\n${link.url}`);
    return 'copied';
  }
}
