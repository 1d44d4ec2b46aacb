/**
 * The functions by which features handle arriving deliveries. If no feature handles a delivery, it is dropped with a warning, or shown as
 * a message if it is readable.
 */
import type { ChatMessage, Did } from '../../foundation/records';
import type { InboundDelivery } from '../../gateway/wire';
import type { Arrival } from '../arrival';
import type { FeatureControl } from '../controlKinds';

/**
 * A function by which a feature handles something that has arrived, such as a signal. It resolves once all effects are in the app's state
 * or stored. If it rejects, it is called again. If that does not help, the gateway sends the delivery again after the next login.
 */
type Handler<T> = (item: T, arrival: Arrival) => void | Promise<void>;
/** A function by which a feature handles something that has arrived. Returns false if another feature has to handle it. */
type Offer<T> = (item: T, arrival: Arrival) => boolean | Promise<boolean>;

export type InboundPorts = {
  /**
   * Handles a message to a group, still encrypted. `earlier` resolves once everything that the sender sent before has taken effect.
   * Returns false if the delivery has to stay at the gateway for another device.
   */
  groupFanout?(envelope: InboundDelivery['envelope'], arrival: Arrival, earlier: Promise<void>): Promise<boolean>;
  /** Handles keys, invitations and other payloads about groups that one person sends to another. */
  groupPayload?: Handler<string>;
  /** Handles a change of a group that the leading tab told the other tabs. Returns false for ordinary messages. */
  groupPosted?: (groupDid: Did, message: ChatMessage) => boolean;
  /** Handles parts of files that are sent directly from device to device. */
  filePacket?: Offer<string>;
  /** Handles data that the devices of one account exchange. For now they exchange none, see `selfSync.ts`. */
  ownDevices?: Offer<string>;
};

/** Functions that handle the signals of a single feature, such as new posts in the feed. */
export type ControlHandlers = {
  readonly [K in FeatureControl['kind']]?: Handler<Extract<FeatureControl, { kind: K }>>;
};

declare module '../../foundation/features' {
  interface ExtensionPoints {
    inbound: InboundPorts;
    controls: ControlHandlers;
  }
}
