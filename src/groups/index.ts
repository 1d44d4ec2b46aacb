import { sharedNow } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import { createGroupActions } from './groupActions';
import { createGroupKeys } from './groupKeys';
import { createGroupLogs } from './groupLogs';
import { fetchTexts } from './loadTexts';

/** Many people in one conversation, who all see the same. */
export const groups = {
  texts: fetchTexts,
  services: (app) => ({
    groupLogs: createGroupLogs(app),
    groupKeys: createGroupKeys(app),
    groupActions: createGroupActions({ ...app, now: sharedNow }),
  }),
} satisfies Feature;
