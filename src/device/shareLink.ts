/**
 * Lets the user share a link through the share sheet of the phone or browser. If there is no share sheet, copies the link to the clipboard.
 */
import { copyText } from './copyText';
import { nativeBridge } from './nativeBridge';

export type SharedLink = { title: string; text: string; url: string };

export async function shareLink(link: SharedLink): Promise<'shared' | 'copied'> {
  try {
    if (nativeBridge.isNative()) await nativeBridge.call('Share', 'share', link);
    else await navigator.share(link);
    return 'shared';
  } catch {
    // If there is no share sheet, or the user closed it, copy the link so that they can paste it.
    await copyText(`${link.text}\n${link.url}`);
    return 'copied';
  }
}
