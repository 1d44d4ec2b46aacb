/**
 * Shows the number of unread messages on the app's icon, or removes the number if it is zero. Call this whenever the user has read a chat,
 * even if the number has not changed, because a push may have changed the icon meanwhile.
 */
export function showBadge(count: number): void {
  const { navigator } = globalThis;
  const isShown = count ? navigator?.setAppBadge?.(count) : navigator?.clearAppBadge?.();
  isShown?.catch(() => undefined);
}
