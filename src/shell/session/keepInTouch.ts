import type { App } from '../../foundation/app';

/**
 * Runs while somebody looks at the page. A tab without the connection asks the one that has it for a sign of life: in
 * the background that one may be frozen, and nothing would arrive any more. The crypto worker takes over from a tab
 * that does not answer.
 */
export function keepInTouch({ services: { session } }: App): void {
  if (document.hidden || !session) return;
  session.gateway.requestOnlinePeers();
  if (!session.crypto.isLeader) session.crypto.publicBundle().catch(() => undefined);
}
