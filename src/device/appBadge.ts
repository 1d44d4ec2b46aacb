/**
 * Shows the number of unread messages on the app's icon. A push marks the icon, too, without a call of this function. So call this again
 * after a chat was read, even if `count` is the same.
 */
export function showBadge(count: number): void {
  const { navigator } = globalThis;
  const isShown = count ? navigator?.setAppBadge?.(count) : navigator?.clearAppBadge?.();
  isShown?.catch(() => undefined);
}
