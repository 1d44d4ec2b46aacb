/**
 * Shows the number of unread messages on the app's icon. A push also marks the icon, but does not change this number. So call this again
 * after a chat was read, even if the number is the same.
 */
export function showBadge(count: number): void {
  const { navigator } = globalThis;
  const isShown = count ? navigator?.setAppBadge?.(count) : navigator?.clearAppBadge?.();
  isShown?.catch(() => undefined);
}
