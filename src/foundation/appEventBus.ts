/** Events between services and screens of one page. Don't use it for anything new: services offer their own subscriptions instead. */
import type { Did, GroupId, MessageId } from './records';

export type AppEvents = {
  /**
   * The gateway's log of a group differs from the one that this device has read. `seqNum` is the number of the last commit that this device
   * had read.
   */
  'group:forked': { groupId: GroupId; term: number; seqNum: number };
  'session:reset': { did: Did; reason: string; newSafetyNumber: string };
  'crypto:session_error': { peerDid: Did; fatal: true; message: string };
  'crypto:session_recovery_started': { peerDid: Did; attempt: number };
  'crypto:session_recovered': { peerDid: Did; epoch: number };
  'device:added': { did: Did; deviceId: string; deviceMeta: string };
  'device:revoked': { did: Did; deviceId: string };
  'storage:pressure': { usage: number; quota: number; level: 'WARN' | 'CRITICAL' };
  'companion:read-receipt-synced': { sessionId: string; readWatermark: number; lastReadMsgId: MessageId };
  'companion:draft-synced': { sessionId: string; draft: string };
  'companion:session-prefs-synced': { sessionId: string; pinned: boolean; muted: boolean };
  'companion:contacts_synced': { syncId: string; action: string; originDeviceId: string; updatedCount: number };
};

type EventName = keyof AppEvents;
type Handler<E extends EventName> = (payload: AppEvents[E]) => void;

export function createAppEventBus() {
  const listeners = new Map<EventName, Set<Handler<never>>>();

  function off<E extends EventName>(event: E, handler: Handler<E>): void {
    const handlers = listeners.get(event);
    handlers?.delete(handler);
    if (handlers?.size === 0) listeners.delete(event);
  }

  return {
    off,
    on<E extends EventName>(event: E, handler: Handler<E>): () => void {
      const handlers = listeners.get(event) ?? new Set();
      listeners.set(event, handlers.add(handler));
      return () => off(event, handler);
    },
    /** Calls all handlers of an event before it returns. A handler that throws does not stop the others. */
    emit<E extends EventName>(event: E, payload: AppEvents[E]): void {
      for (const handler of [...(listeners.get(event) ?? [])] as Handler<E>[]) {
        try {
          handler(payload);
        } catch (error) {
          console.error(`[AppEventBus] Error in handler for "${event}":`, error);
        }
      }
    },
    clear: () => listeners.clear(),
  };
}

export type AppEventBus = ReturnType<typeof createAppEventBus>;

export const appEventBus: AppEventBus = createAppEventBus();
