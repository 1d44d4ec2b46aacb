/**
 * Shows the number of unread messages on the app's icon, or removes the mark if there are none. Call this after every chat that was read,
 * even if the number is the same, because a push may have marked the icon meanwhile.
 */
export function showBadge(count: number): void {
  const { navigator } = globalThis;
  const isShown = count ? navigator?.setAppBadge?.(count) : navigator?.clearAppBadge?.();
  isShown?.catch(() => undefined);
}
