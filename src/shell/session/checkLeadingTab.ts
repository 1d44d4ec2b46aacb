import type { App } from '../../foundation/app';

/**
 * Runs regularly while the page is visible. A tab without the connection sends a request to the leading tab, because that one may be frozen
 * in the background, and then no messages would arrive. If the leading tab does not answer, this tab takes the lead.
 */
export function checkLeadingTab({ services: { session } }: App): void {
  if (document.hidden || !session) return;
  session.gateway.requestOnlinePeers();
  if (!session.crypto.isLeader) session.crypto.publicBundle().catch(() => undefined);
}
