/** Follows the links that the phone hands to the running app. It keeps those that came before this listens. */
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import { followOpeningLink } from '../session/openingLink';
import { parseDeepLink } from '../session/parseDeepLink';

export const listenForDeepLinks = (app: App): (() => void) =>
  nativeBridge.listen<{ url: string }>('App', 'appUrlOpen', ({ url }) => {
    const link = parseDeepLink(url);
    if (link) followOpeningLink(app, link);
  });
