/**
 * The log of events that concern the account's security. It stays on this device. It is read from storage before each change, because other
 * tabs write to it as well.
 */
import { editLocalJson } from '../device/editLocalJson';
import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { randomHex } from './bytes';
import { MAX_VALID_TIMESTAMP_MS, numberInRange, readFields, readList, readText } from './readers';

export const AUDIT_EVENTS_KEY: LocalKey = 'halvex_audit_events_v1';
const MAX_STORED_SECURITY_EVENTS = 150;
const DEFAULT_SECURITY_EVENT_QUERY_LIMIT = 100;
const DAY_MS = 86_400_000;

export type AuditEvent = {
  id: string;
  /** The type of the event, such as "backup_created". */
  type: string;
  timestamp: number;
  summary: string;
  detail: string;
  ip?: string;
  deviceId?: string;
};
export type AuditQuery = { days?: number; types?: readonly string[]; limit?: number };

function readEvent(value: unknown): AuditEvent | null {
  const fields = readFields(value);
  const [id, type, summary] = [fields?.id, fields?.type, fields?.summary].map((field) => readText(field));
  const timestamp = numberInRange(fields?.timestamp, 0, MAX_VALID_TIMESTAMP_MS);
  // An empty summary is accepted, but an empty id or type is not. The timestamp is compared with
  // null because 0 is a valid time.
  if (!fields || !id || !type || summary === undefined || timestamp === null) return null;
  const [ip, deviceId] = [readText(fields.ip), readText(fields.deviceId)];
  // Spreading a missing or empty `ip` or `deviceId` adds no key, so the event then lacks the
  // property altogether.
  return {
    ...{ id, type, timestamp, summary, detail: readText(fields.detail) ?? '' },
    ...(ip && { ip }),
    ...(deviceId && { deviceId }),
  };
}

const readEvents = (stored: unknown) => readList(stored, MAX_STORED_SECURITY_EVENTS, readEvent) ?? [];

export function createSecurityAuditLog({ now }: { now(): number }) {
  const load = () => readEvents(readLocalJson(AUDIT_EVENTS_KEY));

  return {
    record(type: string, summary: string, detail: string, extra: Pick<AuditEvent, 'ip' | 'deviceId'> = {}): AuditEvent {
      const timestamp = now();
      const event = { id: `evt_${timestamp}_${randomHex(4)}`, type, timestamp, summary, detail, ...extra };
      // The id is made before this callback, so a list that already holds the event is handed back
      // unchanged instead of getting it twice. Otherwise the event goes in front, and with 150
      // stored the oldest falls off the end. This keeps the list newest first without sorting.
      editLocalJson(AUDIT_EVENTS_KEY, (stored) => {
        const events = readEvents(stored);
        return events.some(({ id }) => id === event.id)
          ? stored
          : [event, ...events].slice(0, MAX_STORED_SECURITY_EVENTS);
      });
      return event;
    },

    /** The security events that match the query, with the newest first. */
    getRecent({ days = 0, types = [], limit = 0 }: AuditQuery = {}): AuditEvent[] {
      // With `days: 90` on day 200, events from day 110 onwards match. 0 means no age limit. There
      // is no upper bound, so events dated in the future match too.
      const oldest = days ? now() - days * DAY_MS : Number.NEGATIVE_INFINITY;
      // Filtering comes before the cut, so `limit` counts matching events only. An empty `types`
      // matches every type, and a limit of 0 means 100.
      return load()
        .filter(({ timestamp, type }) => timestamp >= oldest && (!types.length || types.includes(type)))
        .slice(0, limit || DEFAULT_SECURITY_EVENT_QUERY_LIMIT);
    },

    // Stores an empty list rather than removing the key.
    clear: () => void writeLocalJson(AUDIT_EVENTS_KEY, []),
    count: () => load().length,
  };
}

export type SecurityAuditLog = ReturnType<typeof createSecurityAuditLog>;

declare module './app' {
  interface Services {
    securityAuditLog: SecurityAuditLog;
  }
}
