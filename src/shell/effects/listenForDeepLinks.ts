/** Follows links and taps on notifications that the phone hands to the app. The phone keeps them until the app listens for them. */
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import { readText } from '../../foundation/readers';
import { chatLink } from '../session/chatLink';
import type { OpeningLink } from '../session/openingLink';
import { parseDeepLink } from '../session/parseDeepLink';

type Tap = { notification?: { extra?: { threadId?: unknown } } };

export function listenForDeepLinks({ store }: App, native = nativeBridge): () => void {
  const follow = (link: OpeningLink | null) => {
    if (link) store.set('openingLink', link);
  };
  const undo = [
    native.listen<{ url: string }>('App', 'appUrlOpen', ({ url }) => follow(parseDeepLink(url))),
    native.listen<Tap>('LocalNotifications', 'localNotificationActionPerformed', ({ notification }) =>
      follow(chatLink(readText(notification?.extra?.threadId) ?? '')),
    ),
  ];
  return () => {
    for (const stop of undo) stop();
  };
}
