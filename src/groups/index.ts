import { kv } from '../device/kv';
import { sharedNow } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import { nextMessageId } from '../messaging/messageClock';
import { createGroups, groupRooms } from './createGroups';
import { fetchTexts } from './loadTexts';

/** Many people in one conversation, who all see the same. */
export const groups = {
  texts: fetchTexts,
  services: (app) => createGroups({ ...app, kv, now: sharedNow, nextMessageId, locks: navigator.locks }),
  outbound: (app) => groupRooms(app).outbound,
  inbound: (app) => groupRooms(app).inbound,
} satisfies Feature;
