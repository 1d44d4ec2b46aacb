/**
 * What arriving mail asks of subsystems that are built on top of it. What nobody takes is dropped with a line in the log, or
 * shown as a message where it can be read as one.
 */
import type { ChatMessage, Did } from '../../foundation/records';
import type { InboundDelivery } from '../../gateway/wire';
import type { Arrival } from '../arrival';
import type { FeatureControl } from '../controlKinds';

/** Resolves once everything that follows from it stands in the state or is stored. A failure brings it again with the next login. */
type Take<T> = (item: T, arrival: Arrival) => void | Promise<void>;
/** The same for one of several: false when it was not theirs. */
type Offer<T> = (item: T, arrival: Arrival) => boolean | Promise<boolean>;

export type InboundPorts = {
  /**
   * A message to a group, still encrypted. What came before from its sender has taken effect once `earlier` settles. False when it
   * has to stay at the gateway for another device.
   */
  groupFanout?(envelope: InboundDelivery['envelope'], arrival: Arrival, earlier: Promise<void>): Promise<boolean>;
  /** Keys, invitations and other payloads about groups that go from one person to another. */
  groupPayload?: Take<string>;
  /** In the tabs that follow: a change of a group that the leading tab posted. */
  groupPosted?: (groupDid: Did, message: ChatMessage) => boolean;
  /** Pieces of files that are sent directly. */
  filePacket?: Offer<string>;
  /** What the devices of one account tell each other. */
  ownDevices?: Offer<string>;
};

/** Signals whose kind says that a feature takes them. */
export type ControlTakers = { readonly [K in FeatureControl['kind']]?: Take<Extract<FeatureControl, { kind: K }>> };

declare module '../../foundation/features' {
  interface Rooms {
    inbound: InboundPorts;
    controls: ControlTakers;
  }
}
