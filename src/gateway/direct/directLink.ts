/** The functions by which other parts of the app send data over direct connections. */
import type { Did } from '../../foundation/records';

export type DirectLinks = {
  /**
   * Starts a direct connection to this person's device. It can be called before every send: it does nothing if there already is a
   * connection, if it would not be useful (see `IsLinkWanted`), or if the last attempt failed a moment ago. Resolves when the offer was
   * sent. `onLinkChange` reports when the connection can be used.
   */
  ensureDirectConnection(did: Did): Promise<void>;
  isDirectConnected(did: Did): boolean;
  /**
   * Returns false if the text must be sent in another way: there is no direct connection, its send buffer is full, or the text is too long
   * for the browser on the other device.
   */
  sendDirect(did: Did, text: string): boolean;
  /**
   * Sends a text like `sendDirect`, but waits while the send buffer is full. Texts can be lost if the connection breaks while they are on
   * their way.
   */
  sendWhenRoom(did: Did, text: string): Promise<boolean>;
  /** `handler` is called with each text that arrives over a direct connection. */
  onInboundMessage(handler: (did: Did, text: string) => void): () => void;
  /** `isOpen` is true when a direct connection can be used, and false when it has ended. */
  onLinkChange(handler: (did: Did, isOpen: boolean) => void): () => void;
};

/**
 * Whether a direct connection with this person is useful: this person is a friend whom the user has not blocked, and the two are sharing a
 * file. The setup reveals this device's network address, so there must be a reason for it.
 */
export type IsLinkWanted = (did: Did) => boolean;
