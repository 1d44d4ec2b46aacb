/** What a direct link between two devices offers to whoever has something to send over it. */
import type { Did } from '../../foundation/records';

export type DirectLinks = {
  /**
   * Opens a link to this person's device, unless there is one, one is being made, none is wanted, or the last attempt has just
   * failed: it may be called as often as something is to be sent. Resolves once the offer is on its way; `onLinkChange` tells when
   * the link stands.
   */
  ensureDirectConnection(did: Did): Promise<void>;
  isDirectConnected(did: Did): boolean;
  /** False when the text has to take another way: there is no link, too much waits on it, or the other end takes no text so long. */
  sendDirect(did: Did, text: string): boolean;
  /**
   * Waits until there is room, then sends. False as with `sendDirect`, only that a full link is waited for. What was on its way
   * when a link breaks may be lost.
   */
  sendWhenRoom(did: Did, text: string): Promise<boolean>;
  /** Every text that arrives over a link, with the person at its other end. */
  onInboundMessage(handler: (did: Did, text: string) => void): () => void;
  /** True when a link can be used from now on, false when it has ended. */
  onLinkChange(handler: (did: Did, isOpen: boolean) => void): () => void;
};

/**
 * Whether a link with this person serves anything: they are friends, neither is blocked, and something that they share is on offer
 * or on its way. Offers and answers tell the other side this device's network address.
 */
export type IsLinkWanted = (did: Did) => boolean;
