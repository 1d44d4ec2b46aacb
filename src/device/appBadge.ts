/** How many messages are unread, on the app's icon. For a push the service worker marks it, too, and no count need follow. */
export function showBadge(count: number): void {
  const { navigator } = globalThis;
  const isShown = count ? navigator?.setAppBadge?.(count) : navigator?.clearAppBadge?.();
  isShown?.catch(() => undefined);
}
